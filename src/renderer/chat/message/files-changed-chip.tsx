import { FileDiff } from 'lucide-react';
import { Chip } from '../../kit/chip';
import type { TurnDiffStats } from '../timeline/diff-stats';

export function FilesChangedChip({ stats: { files, added, removed } }: { stats: TurnDiffStats }) {
  return (
    <Chip className="tabular-nums">
      <FileDiff size={14} strokeWidth={1.75} aria-hidden />
      {files === 1 ? '1 file changed' : `${files} files changed`}
      {added > 0 && <span className="text-success-text">+{added}</span>}
      {removed > 0 && <span className="text-danger-text">−{removed}</span>}
    </Chip>
  );
}
