import type { Issue, IssueStatus } from '../../../../common/issues';
import { counted } from '../../../lib/counted';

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
