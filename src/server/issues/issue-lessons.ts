import type { ServerContext } from '../core/app';
import type { JobRow } from '../jobs/job';
import { filesChangedBy, learnLater } from '../memory/learning/learn';
import { ordersOf } from '../runs/orders';
import { runById } from '../runs/run';
import type { IssueRow } from './issue';

const lessonOf = ({ id, org_id, title, repo_url }: IssueRow) =>
  ({ source: 'issue_outcome', orgId: org_id, place: `issue:${id}`, request: title, repoUrl: repo_url }) as const;

/** An attempt has brought its changes to a pull request. */
export function learnFromAttempt(
  ctx: ServerContext,
  issue: IssueRow,
  job: JobRow,
  writeup: string,
  prUrl: string,
): void {
  const run = runById(ctx.db, job.run_id ?? '');
  learnLater(ctx, {
    ...lessonOf(issue),
    personId: job.person_id,
    orders: run && ordersOf(ctx.db, run),
    runId: run?.id,
    reply: writeup,
    changes: { files: run ? filesChangedBy(ctx.db, run) : [], prUrl },
  });
}

/** Its pull request was merged, or a person marked it done. */
export function learnFromFinish(ctx: ServerContext, issue: IssueRow, outcome: string): void {
  const changes = issue.pr_url ? { files: [], prUrl: issue.pr_url } : undefined;
  learnLater(ctx, {
    ...lessonOf(issue),
    personId: issue.creator_id,
    // Its title is all that is learned.
    orders: issue.linear_id ? 'outside' : issue.text_by === issue.creator_id ? 'person' : 'team',
    outcome,
    changes,
  });
}
