/** What the team's memory keeps of an issue. */
import type { ServerContext } from '../core/app';
import { filesChangedBy, learnLater } from '../memory/learning/learn';
import type { OrdersBy } from '../runs/orders';
import type { RunRow } from '../runs/run';
import type { IssueRow } from './issue';

/** Whose words the writeup and the title come from. */
function ordersBehind({ linear_id, creator_id, text_by, writeup_by, mixed_job_id }: IssueRow): OrdersBy {
  if (linear_id) return 'outside';
  const isOwn = text_by !== null && text_by === creator_id && (writeup_by === null || writeup_by === creator_id);
  return isOwn && !mixed_job_id ? 'person' : 'team';
}

/** Its pull request was merged, or a person marked it done. Until then nothing of it lasts, and its writeup tells later attempts. */
export function learnFromFinish(ctx: ServerContext, issue: IssueRow, outcome: string): void {
  const runs = ctx.db.prepare<[string], RunRow>('SELECT * FROM runs WHERE room_id = ? ORDER BY rowid').all(issue.id);
  const files = [...new Set(runs.flatMap((run) => filesChangedBy(ctx.db, run)))];
  learnLater(ctx, {
    source: 'issue_outcome',
    orgId: issue.org_id,
    place: `issue:${issue.id}`,
    personId: issue.creator_id,
    orders: ordersBehind(issue),
    runId: runs.at(-1)?.id,
    request: issue.title,
    reply: issue.writeup_md ?? undefined,
    repoUrl: issue.repo_url,
    outcome,
    changes: issue.pr_url ? { files, prUrl: issue.pr_url } : undefined,
  });
}
