import { Circle, CircleCheck, CircleX, LoaderCircle, type LucideIcon } from 'lucide-react';
import { type Issue, type IssuePriority, type IssueStatus, issueStatusLabel } from '../../../../common/issues';
import { Badge, type BadgeTone } from '../../../kit/badge';
import { cn } from '../../../lib/cn';
import { whyNotIn } from './issue-labels';

const STATUS_TONES: Partial<Record<IssueStatus, BadgeTone>> = {
  running: 'accent',
  queued: 'warning',
  in_review: 'success',
  done: 'success',
  failed: 'danger',
  cancelled: 'danger',
};

const statusTone = (status: IssueStatus): BadgeTone => STATUS_TONES[status] ?? 'neutral';

export function StatusChip({ issue }: { issue: Issue }) {
  const but = whyNotIn(issue);
  return (
    <>
      <Badge tone={statusTone(issue.status)}>{issueStatusLabel(issue.status)}</Badge>
      {but && <Badge tone="warning">{but}</Badge>}
    </>
  );
}

const GLYPHS: Partial<Record<IssueStatus, [LucideIcon, string]>> = {
  in_review: [CircleCheck, 'text-success'],
  done: [CircleCheck, 'text-muted'],
  failed: [CircleX, 'text-danger'],
  cancelled: [CircleX, 'text-danger'],
  running: [LoaderCircle, 'text-warning'],
  needs_input: [LoaderCircle, 'text-warning'],
};

export function StatusGlyph({ status }: { status: IssueStatus }) {
  const [Icon, tone] = GLYPHS[status] ?? [Circle, 'text-faint'];
  return <Icon size={14} strokeWidth={2} className={cn('shrink-0', tone)} />;
}

const BARS: Partial<Record<IssuePriority, [filled: number, tone: string]>> = {
  urgent: [3, 'bg-danger'],
  high: [3, 'bg-warning'],
  medium: [2, 'bg-muted'],
};

export function PriorityBars({ priority }: { priority: IssuePriority }) {
  const [filled, tone] = BARS[priority] ?? [1, 'bg-muted'];
  return (
    <span role="img" aria-label={priority} className="inline-flex shrink-0 items-end gap-0.5">
      {[1, 2, 3].map((bar) => (
        <span
          key={bar}
          className={cn('w-[3px] rounded-full', bar <= filled ? tone : 'bg-control-strong')}
          style={{ height: 6 + 3 * bar }}
        />
      ))}
    </span>
  );
}
