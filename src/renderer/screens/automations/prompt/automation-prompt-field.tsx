import { Image, LoaderCircle, Paperclip } from 'lucide-react';
import { type DragEvent, type Ref, useImperativeHandle, useMemo, useRef, useState } from 'react';
import { FileButton } from '../../../kit/file-input';
import { StatusLine } from '../../../kit/settings/status-line';
import { cn } from '../../../lib/cn';
import { FILE_ACCEPT, IMAGE_ACCEPT } from '../../../room/composer/use-uploads';
import { FormattingToolbar } from '../../../room/prompt/formatting-toolbar';
import type { RichEditorHandle } from '../../../room/prompt/rich-prompt-editor';
import { RichTextField } from '../../../room/prompt/rich-text-field';
import { appendInstruction, automationInputRefs, type Instruction, removeInstruction } from './prompt-references';
import { ReferenceChip } from './reference-chip';
import { ReferencePicker } from './reference-picker';
import { usePromptUploads } from './use-prompt-uploads';

export interface PromptFieldHandle {
  focus: () => void;
}

interface Props {
  ref?: Ref<PromptFieldHandle>;
  /** Markdown, with its reference paragraphs. */
  value: string;
  /** Is given the text as it stands by then: an upload may end after the person has left the field and come back. */
  onChange: (change: (held: string) => string) => void;
  /** Whose skills and docs are offered. */
  orgId?: string;
  disabled?: boolean;
  ariaLabel?: string;
  autoFocus?: boolean;
}

const carriesFiles = (event: DragEvent) => event.dataTransfer.types.includes('Files');

/** The instructions of an automation, with a chip for each skill, doc and file that they name. */
export function AutomationPromptField({ ref, orgId, ariaLabel = 'What should it do?', onChange, ...text }: Props) {
  const { value, disabled } = text;
  const editor = useRef<RichEditorHandle>(null);
  useImperativeHandle(ref, () => ({ focus: () => editor.current?.focus() }), []);
  const references = useMemo(() => automationInputRefs(value), [value]);
  const { upload, isUploading, error, previews } = usePromptUploads(value, onChange);
  const [isDraggedOver, setDraggedOver] = useState(false);
  const add = (instruction: Instruction) => onChange((held) => appendInstruction(held, instruction));

  return (
    <div className="flex flex-col gap-1.5">
      <fieldset
        disabled={disabled}
        onDragOver={(event) => {
          if (!carriesFiles(event)) return;
          event.preventDefault();
          setDraggedOver(!disabled);
        }}
        onDragLeave={() => setDraggedOver(false)}
        onDrop={(event) => {
          if (!carriesFiles(event)) return;
          event.preventDefault();
          setDraggedOver(false);
          if (!disabled) upload([...event.dataTransfer.files]);
        }}
        className={cn(
          'min-w-0 rounded-lg border border-line bg-surface transition-colors duration-(--time-hover) has-[.ProseMirror:focus]:border-accent',
          isDraggedOver && 'border-accent',
        )}
      >
        <div
          role="toolbar"
          aria-label="Instructions"
          className="flex flex-wrap items-center gap-0.5 border-b border-line p-1"
        >
          <FormattingToolbar editor={editor} />
          <span aria-hidden className="mx-1 h-4 w-px bg-line" />
          <ReferencePicker kind="skill" orgId={orgId} onChoose={add} />
          <ReferencePicker kind="doc" orgId={orgId} onChoose={add} />
          <FileButton
            size="sm"
            label="Add image"
            icon={Image}
            accept={IMAGE_ACCEPT}
            disabled={isUploading}
            onFiles={upload}
          />
          <FileButton
            size="sm"
            label="Add file"
            icon={Paperclip}
            accept={FILE_ACCEPT}
            multiple
            disabled={isUploading}
            onFiles={upload}
          />
          {isUploading && <LoaderCircle size={14} aria-label="Uploading" className="ml-1 animate-spin text-muted" />}
        </div>
        <div className="flex flex-wrap gap-1.5 px-3 pt-2.5 empty:hidden">
          {references.map((reference) => (
            <ReferenceChip
              key={`${reference.kind} ${reference.id}`}
              reference={reference}
              preview={previews[reference.id]}
              onRemove={() => onChange((held) => removeInstruction(held, reference.id))}
            />
          ))}
        </div>
        <div className="min-h-40 px-3 py-2.5">
          <RichTextField
            ref={editor}
            ariaLabel={ariaLabel}
            placeholder="Instructions for each run. Add a skill, a doc, or a file for the agent to use."
            minRows={7}
            onChange={(typed) => onChange(() => typed)}
            {...text}
          />
        </div>
      </fieldset>
      <p className="text-sm text-muted">
        A skill is read with plove_read_skill and a doc with plove_read_doc. Files stay on the run.
      </p>
      <StatusLine error={error} />
    </div>
  );
}
