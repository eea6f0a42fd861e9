import { ChevronRight, ExternalLink, RefreshCw } from 'lucide-react';
import type { PullRequestDetail } from '../../../../common/pull-requests';
import { Button } from '../../../kit/button';
import { ButtonLink } from '../../../kit/button-link';
import { counted } from '../../../lib/counted';
import { useAction } from '../../../lib/use-action';
import { DiffStat, StateChip } from './pull-request-marks';
import { timeAgo } from './timeline';

type Decision = PullRequestDetail['reviewDecision'];

const REVIEW_LABEL: Record<Decision, string> = {
  approved: 'Approved',
  changes_requested: 'Changes requested',
  pending: 'Review required',
  none: 'No reviews',
};
const REVIEW_TONE: Record<Decision, string> = {
  approved: 'text-success-text',
  changes_requested: 'text-danger-text',
  pending: 'text-muted',
  none: 'text-faint',
};

export function PullRequestHeader({
  detail,
  onRefresh,
}: {
  detail: PullRequestDetail;
  onRefresh: () => Promise<void>;
}) {
  const refresh = useAction();
  return (
    <div className="flex items-start gap-4">
      <div className="flex min-w-0 flex-1 flex-col gap-1 text-sm text-muted">
        <p className="flex flex-wrap items-center gap-x-3 gap-y-1">
          <StateChip state={detail.state} />
          <span>
            #{detail.number} · {detail.author ? `@${detail.author}` : 'unknown author'}
          </span>
          <span className={REVIEW_TONE[detail.reviewDecision]}>{REVIEW_LABEL[detail.reviewDecision]}</span>
          <DiffStat additions={detail.additions} deletions={detail.deletions} />
          <span>{counted(detail.changedFiles, 'file')}</span>
        </p>
        <h2 dir="auto" className="text-lg font-medium break-words text-ink">
          {detail.title}
        </h2>
        <p className="flex items-center gap-1.5 whitespace-nowrap">
          <span className="truncate font-mono">{detail.headRef || 'head'}</span>
          <ChevronRight size={12} strokeWidth={2} className="shrink-0" />
          <span className="max-w-1/3 shrink-0 truncate font-mono">{detail.baseRef || 'base'}</span>
          {detail.updatedAt ? <span className="ml-1.5 text-faint">updated {timeAgo(detail.updatedAt)}</span> : null}
        </p>
      </div>
      <div className="flex gap-2">
        <Button size="sm" icon={RefreshCw} busy={refresh.pending} onClick={() => refresh.run(onRefresh)}>
          Refresh
        </Button>
        <ButtonLink size="sm" icon={ExternalLink} href={detail.url}>
          GitHub
        </ButtonLink>
      </div>
    </div>
  );
}
