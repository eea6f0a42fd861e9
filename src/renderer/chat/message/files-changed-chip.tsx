import { FileDiff } from 'lucide-react';
import type { ChatMessage } from '../../../common/chat';
import { DiffViewer } from '../../content/code/diff-viewer';
import { counted } from '../../lib/counted';
import { FoldChip } from '../fold-chip';
import { diffStats } from '../timeline/diff-stats';

/** So many edits are opened at once; of more only the names. */
const MAX_OPEN = 5;

const withHeader = ({ diffPatch = '' }: ChatMessage) =>
  diffPatch.startsWith('diff --git ') ? diffPatch : `diff --git a/file b/file\n${diffPatch}`;

/** How much the edits of a turn have changed, which opens into the edits themselves. Stands in a row that wraps. */
export function FilesChangedChip({ edits }: { edits: ChatMessage[] }) {
  const { files, added, removed } = diffStats(edits);
  const label = (
    <>
      {counted(files, 'file')} changed
      {added > 0 && <span className="text-success-text">+{added}</span>}
      {removed > 0 && <span className="text-danger-text">−{removed}</span>}
    </>
  );
  return (
    <FoldChip icon={FileDiff} label={label}>
      <Edits edits={edits} />
    </FoldChip>
  );
}

const Edits = ({ edits }: { edits: ChatMessage[] }) => (
  <DiffViewer hideHeader initialPatch={edits.map(withHeader).join('\n')} defaultExpanded={edits.length <= MAX_OPEN} />
);
