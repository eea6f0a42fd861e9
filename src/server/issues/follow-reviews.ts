import type { ServerContext } from '../core/app';
import { perServer } from '../core/per-server';
import { readReviews } from '../github/read-pull-request';
import { failureOf, isDenied } from '../github/refusals';
import { changeRequestsOf, noteChangeRequests, setRequestState } from './change-requests';
import { addIssueEvent, issueById } from './issue';
import { locate } from './pull-request';
import { latestVerdicts, ofTeam, withOwnReviews } from './review';

/** The number of the look that each issue was last followed by. */
const looks = perServer(() => ({ last: 0, byIssue: new Map<string, number>() }));

/** Takes in who wants changes on an issue's pull request, here or on GitHub's own site. */
export async function followReviews(ctx: ServerContext, issueId: string): Promise<void> {
  const { db } = ctx;
  const isOver = (status?: string) => !status || status === 'done' || status === 'cancelled';
  const issue = issueById(db, issueId);
  if (!issue?.pr_url || isOver(issue.status)) return;
  const look = ++looks(ctx).last;
  const { repository, number } = locate(ctx, issue);
  const { reviews } = withOwnReviews(db, issueId, { reviews: await readReviews(repository, number), comments: [] });
  const wanted = latestVerdicts(reviews).filter(({ state }) => state === 'CHANGES_REQUESTED');
  const standing = await ofTeam(repository, wanted);
  const now = issueById(db, issueId);
  // One that began later knows more.
  if (!now || isOver(now.status) || look < (looks(ctx).byIssue.get(issueId) ?? 0)) return;
  looks(ctx).byIssue.set(issueId, look);
  noteChangeRequests(ctx, now, standing);
}

/** Reviewers who are only on GitHub hear there that the agent has worked on their reviews. */
export async function askToLookAgain(ctx: ServerContext, issueId: string): Promise<void> {
  const { db } = ctx;
  for (const request of changeRequestsOf(db, issueId).filter(({ state }) => state === 'made')) {
    const { repository, number } = locate(ctx, issueById(db, issueId)!);
    const asked = { reviewers: [request.login] };
    const response = await repository.send('POST', `/pulls/${number}/requested_reviewers`, asked);
    const isRefused = isDenied(response) || response.status === 422;
    if (response.status >= 300 && !isRefused) throw failureOf(response, '');
    setRequestState(db, request, 'told');
    if (!isRefused)
      addIssueEvent(db, issueId, 'review_requested', `${request.login} was asked on GitHub to look again`);
  }
}
