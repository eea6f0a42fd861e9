import { setTimeout as delay } from 'node:timers/promises';
import type { ServerContext } from '../core/app';
import { passFailures } from '../github/poll-repositories';
import { readCache } from '../github/read-cache';
import { readDiscussion, readPullRequest } from '../github/read-pull-request';
import { undeliveredJobsOf } from '../jobs/job';
import { wantsMore } from './actions';
import { addIssueEvent, type IssueRow, issueById } from './issue';
import { locate } from './pull-request';
import { saidByTeam } from './review';

/** Somebody waits for the start, which doesn't hang on this. */
const MAX_WAIT_MS = 5000;

async function look(ctx: ServerContext, issue: IssueRow): Promise<void> {
  readCache(ctx).expire();
  const { repository, number } = locate(ctx, issue);
  const discussion = await readDiscussion(repository, await readPullRequest(repository, number));
  const known: string[] = JSON.parse(issue.feedback_in_prompt);
  const said = await saidByTeam(ctx.db, issue.id, repository, discussion);
  const news = said.findLast(({ id, what }) => what !== 'approved' && !known.includes(id));
  const now = issueById(ctx.db, issue.id);
  // Somebody else may have pressed it in the same moment.
  if (!news || !now || wantsMore(ctx, now)) return;
  addIssueEvent(ctx.db, issue.id, 'reviewed', `${news.author || 'Somebody'} ${news.what} on GitHub`);
}

/**
 * Before a start that would only deliver finished work: notes what was said on GitHub's own site since that began, which
 * asks for another run as a review does that was written here.
 */
export async function noticeOutsideReview(ctx: ServerContext, issue: IssueRow): Promise<void> {
  const undelivered = undeliveredJobsOf(ctx.db, { owner_id: issue.id, agent_id: 'agent' });
  if (!issue.pr_url || undelivered.length === 0 || wantsMore(ctx, issue)) return;
  await Promise.race([passFailures(look(ctx, issue)), delay(MAX_WAIT_MS, null, { ref: false })]);
}
