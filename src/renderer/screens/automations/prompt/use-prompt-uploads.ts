import { useLayoutEffect, useRef, useState } from 'react';
import { MAX_AUTOMATION_FILE_BYTES } from '../../../../common/automations';
import { uploadAutomationFile } from '../../../api/automations';
import { holdPage } from '../../../lib/leaving';
import { failureText } from '../../../lib/resource';
import { appendInstruction, automationInputRefs, fileInstruction, type Instruction } from './prompt-references';

const MAX_FILES = 6;

/** Uploads files and names them in the text as it stands by then. Batches wait for each other. */
export function usePromptUploads(value: string, onChange: (change: (held: string) => string) => void) {
  const latest = useRef({ value, onChange });
  useLayoutEffect(() => {
    latest.current = { value, onChange };
  });
  const queue = useRef(Promise.resolve());
  const [batches, setBatches] = useState(0);
  const [error, setError] = useState('');
  /** The pictures that were picked here, by their upload's id. */
  const [previews, setPreviews] = useState<Record<string, Blob>>({});

  const uploadBatch = async (files: File[]) => {
    const named = automationInputRefs(latest.current.value).filter(({ kind }) => kind === 'file');
    const taken = files.slice(0, Math.max(0, MAX_FILES - named.length));
    // Reading a huge file only to have it refused could use up the page's memory.
    const tooLarge = taken.find(({ size }) => size > MAX_AUTOMATION_FILE_BYTES);
    if (tooLarge) throw new Error(`${tooLarge.name} is larger than 10 MB.`);
    const added: Instruction[] = [];
    for (const file of taken) {
      const attachment = await uploadAutomationFile(file);
      if (file.type.startsWith('image/')) setPreviews((held) => ({ ...held, [attachment.id]: file }));
      added.push(fileInstruction(attachment));
    }
    if (taken.length < files.length) setError(`You can attach up to ${MAX_FILES} files.`);
    if (added.length === 0) return;
    const append = (held: string) => added.reduce(appendInstruction, held);
    // The next batch may count before the new text has come back.
    latest.current.value = append(latest.current.value);
    latest.current.onChange(append);
  };

  const upload = (files: File[]) => {
    if (files.length === 0) return;
    setError('');
    setBatches((count) => count + 1);
    const release = holdPage({ lost: 'A file is still on its way into the instructions.' });
    queue.current = queue.current
      .then(() => uploadBatch(files))
      .catch((failure) => setError(failureText(failure, 'Failed to upload file')))
      .finally(() => {
        release();
        setBatches((count) => count - 1);
      });
  };
  return { upload, isUploading: batches > 0, error, previews };
}
