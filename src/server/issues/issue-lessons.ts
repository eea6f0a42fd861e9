/** What the team's memory keeps of an issue: one note, which is the issue's until its change has been taken over. */
import type { ServerContext } from '../core/app';
import { type JobRow, jobById } from '../jobs/job';
import { learnLater, unlearnAttempts } from '../memory/learning/learn';
import { filesChangedBy } from '../memory/learning/run-changes';
import { type OrdersBy, ordersOf } from '../runs/orders';
import { type RunRow, runById } from '../runs/run';
import type { IssueRow } from './issue';

function lessonOf(
  ctx: ServerContext,
  { id, org_id, title, repo_url }: IssueRow,
  prUrl: string | null,
  until = Number.POSITIVE_INFINITY,
) {
  const runs = ctx.db
    .prepare<[string, number], RunRow>('SELECT * FROM runs WHERE room_id = ? AND started_at < ? ORDER BY rowid')
    .all(id, until);
  const files = [...new Set(runs.flatMap((run) => filesChangedBy(ctx.db, run)))];
  return {
    source: 'issue_outcome',
    orgId: org_id,
    place: `issue:${id}`,
    runId: runs.at(-1)?.id,
    request: title,
    repoUrl: repo_url,
    changes: prUrl ? { files, prUrl } : undefined,
  } as const;
}

/** An attempt has brought its changes to a pull request. */
export function learnFromAttempt(
  ctx: ServerContext,
  issue: IssueRow,
  job: JobRow,
  writeup: string,
  prUrl: string,
): void {
  const run = runById(ctx.db, job.run_id ?? '');
  const orders = run && ordersOf(ctx.db, run);
  learnLater(ctx, { ...lessonOf(ctx, issue, prUrl), personId: job.person_id, orders, reply: writeup });
}

/** Whose words the writeup and the title come from. */
function ordersBehind({ linear_id, creator_id, text_by, writeup_by, mixed_job_id }: IssueRow): OrdersBy {
  if (linear_id) return 'outside';
  const isOwn = text_by !== null && text_by === creator_id && (writeup_by === null || writeup_by === creator_id);
  return isOwn && !mixed_job_id ? 'person' : 'team';
}

/** Its pull request was merged, or a person marked it done. */
export function learnFromFinish(ctx: ServerContext, issue: IssueRow, outcome: string): void {
  const { pr_url, pr_text, writeup_md, status, error } = issue;
  // An attempt that is under way, or has failed, may have written of work that the pull request never got.
  const isWriteupOfPull = !pr_url || (status === 'in_review' && !error);
  const attempt = issue.job_id ? jobById(ctx.db, issue.job_id) : undefined;
  learnLater(ctx, {
    ...lessonOf(ctx, issue, pr_url, attempt?.started_at ?? undefined),
    personId: issue.creator_id,
    orders: ordersBehind(issue),
    reply: (isWriteupOfPull ? writeup_md : pr_text) ?? undefined,
    outcome,
  });
}

/** It was cancelled, or its pull request closed. Should that be merged after all, the whole change is learned anew. */
export const forgetAttempts = (ctx: ServerContext, { id, org_id }: IssueRow) =>
  unlearnAttempts(ctx, { orgId: org_id, place: `issue:${id}` });
