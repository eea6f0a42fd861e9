import { ArrowUpRight, ExternalLink, GitBranch, GitPullRequest } from 'lucide-react';
import type { ReactNode } from 'react';
import type { Issue } from '../../../../common/issues';
import { ButtonLink } from '../../../kit/button-link';
import { Panel } from '../../../kit/panel';
import { pullRequestHref } from '../../../navigation/issue-href';
import { Link } from '../../../navigation/router';
import type { RunPlace } from '../../../widgets/machines/run-place-form';
import { formatWhen, PRIORITY_LABEL, repoName } from '../frame/issue-labels';
import { PriorityBars, StatusChip } from '../frame/issue-marks';
import { IssueAgentCard } from './issue-agent-card';

interface Props {
  issue: Issue;
  onAgentChange: (choice: RunPlace) => Promise<void>;
}

export function IssueDetailSidebar({ issue, onAgentChange }: Props) {
  return (
    <aside className="flex flex-col gap-3">
      {issue.prUrl && (
        <div className="flex gap-2">
          <ButtonLink icon={GitPullRequest} href={pullRequestHref(issue.id)} className="flex-1">
            Review pull request
          </ButtonLink>
          <ButtonLink icon={ExternalLink} href={issue.prUrl} title="Open on GitHub" className="w-8 px-0 text-muted" />
        </div>
      )}
      <IssueAgentCard issue={issue} onChange={onAgentChange} />
      <Panel className="px-4 py-3">
        <h2 className="mb-1 font-medium text-ink">Details</h2>
        <Details issue={issue} />
      </Panel>
    </aside>
  );
}

function Details({ issue }: { issue: Issue }) {
  const { priority, branch, externalProvider } = issue;
  return (
    <dl className="text-sm">
      <Row label="Status">
        <StatusChip issue={issue} />
      </Row>
      <Row label="Priority">
        <PriorityBars priority={priority} />
        {PRIORITY_LABEL[priority] ?? priority}
      </Row>
      <Row label="Repository">
        <Link href={issue.repoUrl} className="truncate hover:underline">
          {repoName(issue.repoUrl)}
        </Link>
      </Row>
      <Row label="Base">
        <GitBranch size={12} className="shrink-0 text-muted" />
        <BranchName name={issue.startingRef || 'main'} />
      </Row>
      {branch && (
        <Row label="Agent branch">
          <BranchName name={branch} />
        </Row>
      )}
      {issue.attempt > 1 && <Row label="Attempts">{issue.attempt}</Row>}
      {issue.creatorName && (
        <Row label="Created by">
          <span className="truncate">{issue.creatorName}</span>
        </Row>
      )}
      <Row label="Created">{formatWhen(issue.createdAt)}</Row>
      {issue.status === 'queued' && <Row label="Agent pickup">{formatWhen(issue.runAfter)}</Row>}
      {issue.startedAt ? <Row label="Started">{formatWhen(issue.startedAt)}</Row> : null}
      {issue.finishedAt ? <Row label="Finished">{formatWhen(issue.finishedAt)}</Row> : null}
      {issue.externalUrl && (
        <Row label={!externalProvider || externalProvider === 'linear' ? 'Linear' : externalProvider}>
          <Link href={issue.externalUrl} className="flex items-center gap-1 hover:underline">
            {issue.externalIdentifier || 'Open'}
            <ArrowUpRight size={12} strokeWidth={2} className="text-muted" />
          </Link>
        </Row>
      )}
    </dl>
  );
}

function Row({ label, children }: { label: string; children: ReactNode }) {
  return (
    <div className="flex h-8 items-center justify-between gap-4">
      <dt className="shrink-0 text-muted">{label}</dt>
      <dd className="flex min-w-0 items-center gap-1.5 text-ink">{children}</dd>
    </div>
  );
}

function BranchName({ name }: { name: string }) {
  return (
    <span title={name} className="truncate font-mono">
      {name}
    </span>
  );
}
