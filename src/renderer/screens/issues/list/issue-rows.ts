import { repoLabel } from '../../../../common/github-repo';
import type { Issue, IssueStatus } from '../../../../common/issues';
import { counted } from '../../../lib/counted';
import { formatDate } from '../../../lib/format-date';
import { issueHref } from '../../../navigation/issue-href';
import { prLabel, whyNotIn } from '../frame/issue-labels';

export const GROUP_ORDER: readonly IssueStatus[] = [
  'in_review',
  'running',
  'needs_input',
  'queued',
  'draft',
  'failed',
  'cancelled',
  'done',
];

export function issuesSummary(issues: readonly Issue[]): string {
  if (issues.length === 0) return 'Tickets the agent picks up in the background — they never appear in Sessions';
  const busy = (['running', 'queued'] as const).flatMap((status) => {
    const count = issues.filter((issue) => issue.status === status).length;
    return count > 0 ? `${count} ${status}` : [];
  });
  return [counted(issues.length, 'issue'), ...busy].join(' · ');
}

/** Every field compares by identity, so a row renders again only when what it shows has changed. */
export const issueInfoToRow = (issue: Issue) => ({
  href: issueHref(issue.id),
  title: issue.title,
  status: issue.status,
  priority: issue.priority,
  repo: repoLabel(issue.repoUrl),
  prUrl: issue.prUrl,
  prLabel: prLabel(issue.prUrl),
  label: issue.status === 'running' ? 'Working…' : undefined,
  whyNotIn: whyNotIn(issue),
  assignee: issue.creatorName,
  date: formatDate(issue.updatedAt ?? issue.createdAt),
  linearIdentifier: issue.externalIdentifier,
  backend: issue.backend || 'cursor',
  modelId: issue.modelId,
  machineId: issue.machineId ?? null,
  machineName: issue.machineName ?? null,
});

export type IssueRowItem = ReturnType<typeof issueInfoToRow>;
