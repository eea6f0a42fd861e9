import { ChevronDown, FileDiff } from 'lucide-react';
import { useId, useState } from 'react';
import type { ChatMessage } from '../../../common/chat';
import { DiffViewer } from '../../content/code/diff-viewer';
import { cn } from '../../lib/cn';
import { diffStats } from '../timeline/diff-stats';

/** So many edits are opened at once; of more only the names. */
const MAX_OPEN = 5;

const withHeader = ({ diffPatch = '' }: ChatMessage) =>
  diffPatch.startsWith('diff --git ') ? diffPatch : `diff --git a/file b/file\n${diffPatch}`;

/** How much the edits of a turn have changed, which opens into the edits themselves. Stands in a row that wraps. */
export function FilesChangedChip({ edits }: { edits: ChatMessage[] }) {
  const [open, setOpen] = useState(false);
  const listId = useId();
  const { files, added, removed } = diffStats(edits);
  return (
    <>
      <button
        type="button"
        aria-expanded={open}
        aria-controls={open ? listId : undefined}
        onClick={() => setOpen(!open)}
        className="inline-flex h-6 items-center gap-1.5 rounded-md border border-line bg-surface px-2 text-xs whitespace-nowrap text-secondary tabular-nums transition-colors duration-(--time-hover) hover:bg-control hover:text-ink"
      >
        <FileDiff size={14} strokeWidth={1.75} aria-hidden />
        {files === 1 ? '1 file changed' : `${files} files changed`}
        {added > 0 && <span className="text-success-text">+{added}</span>}
        {removed > 0 && <span className="text-danger-text">−{removed}</span>}
        <ChevronDown
          size={14}
          strokeWidth={1.75}
          aria-hidden
          className={cn('transition-transform duration-(--time-turn)', open && 'rotate-180')}
        />
      </button>
      {open && (
        <div id={listId} className="w-full min-w-0 overflow-hidden rounded-md border border-line bg-surface">
          <DiffViewer
            hideHeader
            initialPatch={edits.map(withHeader).join('\n')}
            defaultExpanded={edits.length <= MAX_OPEN}
          />
        </div>
      )}
    </>
  );
}
