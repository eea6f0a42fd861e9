import { GitPullRequest } from 'lucide-react';
import { memo } from 'react';
import { repoLabel } from '../../../../common/github-repo';
import type { Issue } from '../../../../common/issues';
import { cardRowClass, LIST_ROW_CLASS } from '../../../kit/card-row';
import { Chip } from '../../../kit/chip';
import type { CardPlace } from '../../../kit/grouped-rows';
import { cn } from '../../../lib/cn';
import { formatDate } from '../../../lib/format-date';
import { issueHref } from '../../../navigation/issue-href';
import { Link } from '../../../navigation/router';
import { ModelProviderLogo } from '../../../widgets/logos/model-provider-logo';
import { cloudBackendLogo, cloudBackendName } from '../../../widgets/machines/agent-backends';
import { MachineAvatar } from '../../../widgets/machines/machine-avatar';
import { prLabel, whyNotIn } from '../frame/issue-labels';
import { PriorityBars, StatusGlyph } from '../frame/issue-marks';

/** One that hasn't changed is the same object in the next answer, and isn't drawn again. */
export const IssueRow = memo(function IssueRow({ issue, isFirst, isLast }: { issue: Issue } & CardPlace) {
  const { id, title, status, priority, prUrl } = issue;
  const pullRequest = prLabel(prUrl);
  const obstacle = whyNotIn(issue);
  return (
    <div className={cn(cardRowClass(isFirst, isLast), 'flex')}>
      {/* Dates stand below each other, so the place of a pull request's number stays free. */}
      <Link href={issueHref(id)} className={cn(LIST_ROW_CLASS, 'min-w-0 flex-1', !pullRequest && '@2xl:pr-23')}>
        <PriorityBars priority={priority} />
        <span className="flex w-4 justify-center">
          <StatusGlyph status={status} />
        </span>
        <span className="min-w-0 flex-1 truncate font-medium text-ink">{title}</span>
        {obstacle && <LabelChip text={obstacle} />}
        <RowDetails issue={issue} />
      </Link>
      {prUrl && pullRequest && (
        <Link
          href={prUrl}
          title="Open pull request"
          className="flex items-center justify-center gap-1 px-3 text-xs text-muted tabular-nums transition-colors duration-(--time-hover) -outline-offset-2 hover:bg-control/50 hover:text-ink @2xl:-ml-2 @2xl:w-21"
        >
          <GitPullRequest size={14} className="shrink-0" />
          <span className="hidden @2xl:inline">{pullRequest}</span>
        </Link>
      )}
    </div>
  );
});

function RowDetails({ issue }: { issue: Issue }) {
  const { externalIdentifier, repoUrl, status, modelId, machineId, creatorName } = issue;
  const backend = issue.backend || 'cursor';
  const repo = repoLabel(repoUrl);
  const agent = cloudBackendName(backend);
  const runsOn = `Runs on ${issue.machineName || 'a machine'}`;
  return (
    <span className="hidden shrink-0 items-center gap-2 @2xl:flex">
      {externalIdentifier && <LabelChip text={externalIdentifier} />}
      <LabelChip text={repo.split('/')[1] || repo} />
      {status === 'running' && <LabelChip text="Working…" />}
      <span
        role="img"
        aria-label={`Agent: ${agent}`}
        title={modelId && modelId !== 'auto' ? `${agent} · ${modelId}` : agent}
        className="flex size-6 items-center justify-center rounded-md border border-line"
      >
        <ModelProviderLogo provider={cloudBackendLogo(backend)} size={12} />
      </span>
      {machineId && (
        <span role="img" aria-label={runsOn} title={runsOn} className="flex">
          <MachineAvatar seed={machineId} os="linux" size={20} />
        </span>
      )}
      <span className="min-w-11 text-right text-xs text-faint tabular-nums">
        {formatDate(issue.updatedAt ?? issue.createdAt)}
      </span>
      {creatorName && (
        <span
          title={creatorName}
          className="flex size-5 items-center justify-center rounded-full bg-control text-2xs font-medium text-secondary uppercase"
        >
          {[...creatorName][0]}
        </span>
      )}
    </span>
  );
}

function LabelChip({ text }: { text: string }) {
  return (
    <Chip className="max-w-36 shrink-0">
      <span className="truncate">{text}</span>
    </Chip>
  );
}
