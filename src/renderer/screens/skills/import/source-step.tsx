/*
 * Draws the first step of an import: a switch between GitHub and ZIP upload, and the fields of the
 * chosen mode. It keeps no input of its own; what is shown comes from `source`, and edits go up as
 * partial changes for the owner to merge. A picked file takes a separate path through
 * `onChooseFile`, since the owner has to check and read it before it becomes an archive.
 */
import { FileArchive, GitBranch, Upload } from 'lucide-react';
import { useRef } from 'react';
import { SKILL_ENTRY_FILE, SKILL_IMPORT_MAX_BYTES } from '../../../../common/skill-files';
import { FileInput } from '../../../kit/file-input';
import { InputField } from '../../../kit/input-field';
import { Segmented } from '../../../kit/segmented';

/**
 * The fields of both modes are held side by side, so switching to the other mode and back loses
 * nothing.
 */
export interface ImportSource {
  mode: 'github' | 'upload';
  url: string;
  folder: string;
  /** `data` is a data URL. */
  archive: { filename: string; data: string } | null;
}

/**
 * `as const` keeps the values as literals, which lets the switch hand back a `mode` of the right
 * type.
 */
const MODES = [
  { value: 'github', label: 'GitHub', icon: GitBranch },
  { value: 'upload', label: 'Upload ZIP', icon: Upload },
] as const;

const entryFile = <code className="rounded-xs bg-control px-1 font-mono">{SKILL_ENTRY_FILE}</code>;

interface Props {
  source: ImportSource;
  isBusy: boolean;
  /**
   * Carries just the fields that changed.
   */
  onChange: (change: Partial<ImportSource>) => void;
  onChooseFile: (file: File | undefined) => void;
}

export function SourceStep({ source, isBusy, onChange, onChooseFile }: Props) {
  // The visible button passes its click on to the file input through this ref.
  const chooser = useRef<HTMLInputElement>(null);
  // While busy the text fields are read-only, not disabled, so they keep the focus and stay
  // readable. The size hint divides bytes by 1024 twice: 8,388,608 bytes read as 8MB.
  return (
    <>
      <Segmented
        label="Source"
        value={source.mode}
        options={MODES}
        disabled={isBusy}
        onChange={(mode) => onChange({ mode })}
        className="self-start"
      />
      {source.mode === 'github' ? (
        <>
          <InputField
            label="Repository or skill URL"
            autoFocus
            spellCheck={false}
            readOnly={isBusy}
            placeholder="https://github.com/owner/repository/tree/main/skills/my-skill"
            value={source.url}
            onChange={(url) => onChange({ url })}
          />
          <InputField
            label="Skill folder (optional)"
            hint={
              <>
                Use a public repo, or connect GitHub in Settings for private sources. The folder must contain a{' '}
                {entryFile}.
              </>
            }
            spellCheck={false}
            readOnly={isBusy}
            placeholder="skills/my-skill"
            value={source.folder}
            onChange={(folder) => onChange({ folder })}
          />
        </>
      ) : (
        <div>
          <FileInput ref={chooser} accept=".zip,application/zip" onFiles={([file]) => onChooseFile(file)} />
          <button
            type="button"
            disabled={isBusy}
            onClick={() => chooser.current?.click()}
            className="flex w-full flex-col items-center gap-1 rounded-lg border border-dashed border-line-strong px-4 py-6 transition-colors duration-(--time-hover) hover:bg-control/50 disabled:opacity-50"
          >
            <FileArchive size={20} className="mb-1 text-muted" />
            <span className="max-w-full truncate font-medium text-ink">
              {source.archive?.filename ?? 'Choose a skill ZIP'}
            </span>
            <span className="text-sm text-muted">
              Up to {SKILL_IMPORT_MAX_BYTES / 1024 / 1024}MB · one skill folder
            </span>
          </button>
          <p className="mt-1.5 text-sm text-muted">
            Archives from a public skill directory, from Claude Code or from a skill repository work best when they
            contain one {entryFile}.
          </p>
        </div>
      )}
    </>
  );
}
