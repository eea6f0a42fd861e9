/** What the list of issues shows, row by row. */

import { repoLabel } from '../../../../common/github-repo';
import type { Issue, IssueStatus } from '../../../../common/issues';
import { counted } from '../../../lib/counted';
import { formatDate } from '../../../lib/format-date';
import { issueHref } from '../../../navigation/issue-href';
import { prLabel } from '../frame/issue-labels';

const GROUP_ORDER: readonly IssueStatus[] = [
  'in_review',
  'running',
  'needs_input',
  'queued',
  'draft',
  'failed',
  'cancelled',
  'done',
];

export type ListEntry =
  | { kind: 'group'; key: string; status: IssueStatus; count: number; isOpen: boolean }
  | { kind: 'issue'; key: string; issue: Issue; isFirst: boolean; isLast: boolean };

/** The headings of the groups that have issues, each followed by its issues unless it is collapsed. */
export function listEntries(issues: readonly Issue[], collapsed: readonly IssueStatus[]): ListEntry[] {
  const entries: ListEntry[] = [];
  for (const status of GROUP_ORDER) {
    const group = issues.filter((issue) => issue.status === status);
    if (group.length === 0) continue;
    const isOpen = !collapsed.includes(status);
    entries.push({ kind: 'group', key: `group ${status}`, status, count: group.length, isOpen });
    if (!isOpen) continue;
    for (const [index, issue] of group.entries()) {
      entries.push({ kind: 'issue', key: issue.id, issue, isFirst: index === 0, isLast: index === group.length - 1 });
    }
  }
  return entries;
}

export function issuesSummary(issues: readonly Issue[]): string {
  if (issues.length === 0) return 'Tickets the agent picks up in the background — they never appear in Sessions';
  const busy = (['running', 'queued'] as const).flatMap((status) => {
    const count = issues.filter((issue) => issue.status === status).length;
    return count > 0 ? `${count} ${status}` : [];
  });
  return [counted(issues.length, 'issue'), ...busy].join(' · ');
}

const WORKING = ['Working…'];
const NO_LABELS: string[] = [];

/** Every field compares by identity, so a row renders again only when what it shows has changed. */
export const issueInfoToRow = (issue: Issue) => ({
  href: issueHref(issue.id),
  title: issue.title,
  status: issue.status,
  priority: issue.priority,
  repo: repoLabel(issue.repoUrl),
  prUrl: issue.prUrl,
  prLabel: prLabel(issue.prUrl),
  labels: issue.status === 'running' ? WORKING : NO_LABELS,
  assignee: issue.creatorName,
  date: formatDate(issue.updatedAt ?? issue.createdAt),
  linearIdentifier: issue.externalIdentifier,
  backend: issue.backend || 'cursor',
  modelId: issue.modelId,
  machineId: issue.machineId ?? null,
  machineName: issue.machineName ?? null,
});

export type IssueRowItem = ReturnType<typeof issueInfoToRow>;
