import { useState } from 'react';
import { ATTACHED_TOO_LARGE, MAX_ATTACHED_BYTES } from '../../../common/chat';
import { uploadRoomFile } from '../../api/room-files';
import { rememberRoomUpload } from '../../content/files/attachments';
import { holdPage } from '../../lib/leaving';
import { failureText } from '../../lib/resource';
import { changeRoomDraft, getRoomDraft } from '../context/drafts';

export const IMAGE_ACCEPT = 'image/png,image/jpeg,image/gif,image/webp';
export const FILE_ACCEPT =
  'application/pdf,text/plain,text/markdown,text/csv,application/json,.md,.txt,.csv,.json,.pdf';

const MAX_FILES = 6;
const TOO_MANY = `You can attach up to ${MAX_FILES} files.`;

export interface Uploads {
  isUploading: boolean;
  error: string;
  clearError: () => void;
  /** Uploads the files one after another; a failure ends the batch and is told in `error`. */
  add: (files: readonly File[]) => Promise<void>;
  /** The same for a single file; it also rejects. */
  addOne: (file: File) => Promise<void>;
}

/** Puts files into a draft, which gets them whatever the composer shows meanwhile. */
export function useUploads(roomId: string | undefined, draft: string): Uploads {
  /** The drafts that files are on their way to. */
  const [running, setRunning] = useState<readonly string[]>([]);
  const [failed, setFailed] = useState({ draft, text: '' });

  async function upload(files: readonly File[]): Promise<void> {
    if (!roomId || files.length === 0) return;
    setRunning((drafts) => [...drafts, draft]);
    setFailed({ draft, text: '' });
    // The draft gets it also when its writer looks elsewhere, but not when the window closes.
    const release = holdPage({ lost: 'A file is still on its way into your message.' });
    const requireSpace = ({ size }: File) => {
      const { attachments } = getRoomDraft(draft);
      if (attachments.length >= MAX_FILES) throw new Error(TOO_MANY);
      // Else the file would travel, and its message be refused.
      const bytes = attachments.reduce((sum, attached) => sum + attached.size, size);
      if (bytes > MAX_ATTACHED_BYTES) throw new Error(ATTACHED_TOO_LARGE);
    };
    try {
      for (const file of files) {
        requireSpace(file);
        const attachment = await uploadRoomFile(roomId, file);
        // Opening it later needs no download.
        rememberRoomUpload(roomId, attachment.id, file);
        requireSpace(file);
        changeRoomDraft(draft, ({ attachments }) => ({ attachments: [...attachments, attachment] }));
      }
    } catch (failure) {
      setFailed({ draft, text: failureText(failure, 'Upload failed') });
      throw failure;
    } finally {
      release();
      setRunning((drafts) => drafts.toSpliced(drafts.indexOf(draft), 1));
    }
  }

  return {
    isUploading: running.includes(draft),
    error: failed.draft === draft ? failed.text : '',
    clearError: () => setFailed({ draft, text: '' }),
    add: (files) => upload(files).catch(() => {}),
    addOne: (file) => upload([file]),
  };
}
