import { z } from 'zod';
import type { ParsedReviewInput } from '../../common/api/issues';
import type { PullRequestFile } from '../../common/pull-requests';
import type { Person, ServerContext } from '../core/app';
import { badInput, conflict } from '../core/failure';
import { transaction } from '../core/transaction';
import { githubAppToken } from '../github/app-token';
import type { GithubResponse } from '../github/client';
import { passFailures } from '../github/poll-repositories';
import { readFiles, readReviews } from '../github/read-pull-request';
import { isDenied } from '../github/refusals';
import { type GithubRepository, githubRepository } from '../github/repository';
import { followReviews } from './follow-reviews';
import { addIssueEvent, type IssueRow, issueById } from './issue';
import { PRODUCT, pullRequestFor, requireHead, requireOpen, reviewsInOwnName } from './pull-request';
import { insertReview, isReviewOf, signatureOf, VERDICTS } from './review';

/** GitHub wants a text for everything but an approval. */
const ONLY_LINE_COMMENTS = 'See the comments on the lines.';

interface NewReview {
  event: string;
  body: string;
}

/** Its clock isn't ours. */
const LOST_WITHIN_MS = 2 * 60_000;

/** Without an answer it looks whether the review was posted all the same: another try would post it twice. */
async function sendReview(
  repository: GithubRepository,
  number: number,
  review: NewReview & { comments: object[]; commit_id: string },
  isOurs: (review: { id: string; author: string }) => boolean,
): Promise<GithubResponse> {
  const since = Date.now() - LOST_WITHIN_MS;
  const answer = await repository.send('POST', `/pulls/${number}/reviews`, review).catch((error: Error) => error);
  if (!(answer instanceof Error) && answer.status < 500) return answer;
  const { state } = Object.values(VERDICTS).find(({ event }) => event === review.event)!;
  const found = (await readReviews(repository, number).catch(() => [])).findLast(
    (each) => each.state === state && each.body === review.body && (each.submittedAt ?? 0) > since && isOurs(each),
  );
  if (found) return { status: 200, body: { id: Number(found.id) }, headers: new Headers(), length: 0 };
  if (answer instanceof Error) throw answer;
  return answer;
}

/** Posts a review in the member's own name where GitHub takes that, else under the product's. Answers the name. */
export async function postReview(
  ctx: ServerContext,
  person: Person,
  issue: IssueRow,
  input: ParsedReviewInput,
): Promise<string> {
  const { verdict, body, comments, headSha } = input;
  if (!body && comments.length === 0 && verdict !== 'approve')
    throw badInput('Write a review comment before submitting.');
  const { repository, pull, own } = await pullRequestFor(ctx, person, issue, { fresh: true });
  requireOpen(pull);
  await requireHead(ctx, repository, pull, headSha);
  const { event } = VERDICTS[verdict];
  // One that the server signs for a member says whose it is; one in their own name may be in anybody's words.
  const send = (through: GithubRepository, review: NewReview, login?: string) =>
    sendReview(
      through,
      pull.number,
      { ...review, comments, commit_id: pull.headSha },
      ({ id, author }) => (!login || author.toLowerCase() === login.toLowerCase()) && !isReviewOf(ctx.db, issue.id, id),
    );

  const sendForMember = async () => {
    const signed = [signatureOf(verdict, person.name), body].filter(Boolean).join('\n\n');
    const appToken = await githubAppToken(ctx, issue.org_id);
    const byApp =
      appToken && (await send(githubRepository(ctx, appToken, repository.fullName), { event, body: signed }));
    // The App may be installed on other repositories only.
    return byApp && !isDenied(byApp) ? byApp : send(repository, { event: 'COMMENT', body: signed });
  };
  const byMember =
    reviewsInOwnName(own, pull) &&
    (await send(own.repository, { event, body: body || (verdict === 'approve' ? '' : ONLY_LINE_COMMENTS) }, own.login));
  // Every token reads a public repository, also one that may write nothing there.
  const isOwn = byMember && !isDenied(byMember);
  const response = isOwn ? byMember : await sendForMember();

  if (response.status === 422) requirePlaces(comments, await readFiles(repository, pull.number));
  const { id } = repository.parse(response, z.object({ id: z.number() }));
  transaction(ctx, () => {
    insertReview(ctx.db, issue.id, person, { id, verdict, isProxied: !isOwn });
    if (!issueById(ctx.db, issue.id)) return;
    // An approval asks for nothing more.
    if (verdict === 'approve') addIssueEvent(ctx.db, issue.id, 'approved', `By ${person.name}`);
    else addIssueEvent(ctx.db, issue.id, 'reviewed', `${VERDICTS[verdict].by} ${person.name}`);
  });
  // Else the next look at GitHub tells them.
  await passFailures(followReviews(ctx, issue.id));
  return isOwn ? own.login! : PRODUCT;
}

/** GitHub refuses the whole review without saying which comment it can't place. */
function requirePlaces(comments: ParsedReviewInput['comments'], files: PullRequestFile[]): void {
  const isInDiff = ({ path, line }: { path: string; line: number }) => {
    const patch = files.find((file) => file.path === path)?.patch ?? '';
    return [...patch.matchAll(/^@@ -\S+ \+(\d+)(?:,(\d+))? @@/gm)].some(
      ([, start, count = '1']) => line >= Number(start) && line < Number(start) + Number(count),
    );
  };
  const lost = comments.filter((comment) => !isInDiff(comment)).map(({ path, line }) => `${path}:${line}`);
  if (lost.length === 0) return;
  throw conflict(
    `GitHub can’t place a comment on ${lost.join(', ')}, which isn’t in the diff. Remove it and send again.`,
  );
}
