import { GitPullRequest } from 'lucide-react';
import type { PullRequestDetail } from '../../../../common/pull-requests';
import { Badge, type BadgeTone } from '../../../kit/badge';
import { Chip } from '../../../kit/chip';

type State = PullRequestDetail['state'];

const STATE_LABEL: Record<State, string> = { open: 'Open', draft: 'Draft', merged: 'Merged', closed: 'Closed' };
const STATE_TONE: Record<State, BadgeTone> = { open: 'success', draft: 'neutral', merged: 'accent', closed: 'danger' };

export function StateChip({ state }: { state: State }) {
  return (
    <Badge icon={GitPullRequest} tone={STATE_TONE[state] ?? STATE_TONE.open}>
      {STATE_LABEL[state] ?? state}
    </Badge>
  );
}

export function DiffStat({ additions, deletions }: { additions: number; deletions: number }) {
  return (
    <span className="inline-flex shrink-0 gap-1 text-xs tabular-nums">
      <span className="text-success-text">+{additions}</span>
      <span className="text-faint">/</span>
      <span className="text-danger-text">−{deletions}</span>
    </span>
  );
}

/** Where a line comment stands. */
export function PlaceChip({ path, line }: { path: string; line?: number }) {
  return (
    <Chip title={path} className="h-5 min-w-0 gap-0 px-1.5 font-mono">
      <span className="truncate">{path}</span>
      {line ? `:${line}` : null}
    </Chip>
  );
}
