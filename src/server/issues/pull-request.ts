import type { MergeMethod, MergeResult, PullRequestBundle } from '../../common/pull-requests';
import type { Person, ServerContext } from '../core/app';
import { conflict } from '../core/failure';
import { mergePullRequest } from '../github/pull-requests';
import { type PullRequestHead, readDiscussion, readFiles, readPullRequest, rollUp } from '../github/read-pull-request';
import { type GithubRepository, githubRepository, workspaceRepository } from '../github/repository';
import { githubLogin, githubToken } from '../keys/github';
import { workspaceOf } from '../workspaces/workspace-of';
import { finishIssue } from './actions';
import { type IssueRow, issueFor } from './issue';
import { reviewDecision, withOwnReviews } from './review';

/** What `postedAs` and `reviewsAs` say of a review under the product's name. */
export const PRODUCT = 'nuvra';

function locate(ctx: ServerContext, issue: IssueRow) {
  const number = Number(/\/pull\/(\d+)/.exec(issue.pr_url ?? '')?.[1]);
  if (!number) throw conflict('This issue has no pull request yet.');
  return { repository: workspaceRepository(ctx, issue.org_id, issue.repo_url), number };
}

/** The issue's pull request through the workspace's connection. One that is found merged makes the issue done. */
export async function loadPullRequest(ctx: ServerContext, issue: IssueRow, options?: { fresh: boolean }) {
  const { repository, number } = locate(ctx, issue);
  const pull = await readPullRequest(repository, number, options);
  if (pull.state === 'merged') finishIssue(ctx, issue.id, `Pull request #${number} was merged on GitHub`);
  return { repository, pull };
}

export interface OwnAccount {
  login?: string;
  /** Absent when their token doesn't reach it. */
  repository?: GithubRepository;
}

/** A member's own GitHub account is the connection of their personal workspace. */
async function ownAccount(ctx: ServerContext, person: Person, issue: IssueRow): Promise<OwnAccount> {
  const personalId = workspaceOf(ctx.db, person, null).id;
  const token = githubToken(ctx, personalId);
  if (!token) return {};
  const repository = githubRepository(ctx, token, workspaceRepository(ctx, issue.org_id, issue.repo_url).fullName);
  return { login: githubLogin(ctx, personalId), ...((await repository.isReached()) && { repository }) };
}

/** The pull request, and the account with which this member meets it. */
export async function pullRequestFor(
  ctx: ServerContext,
  person: Person,
  issue: IssueRow,
  options?: { fresh: boolean },
) {
  const [found, own] = await Promise.all([loadPullRequest(ctx, issue, options), ownAccount(ctx, person, issue)]);
  // They may have been put out of the workspace meanwhile.
  issueFor(ctx.db, person, issue.id);
  return { ...found, own };
}

/** GitHub refuses a verdict on one's own pull request. */
export const reviewsInOwnName = (own: OwnAccount, { author }: PullRequestHead): own is Required<OwnAccount> =>
  own.repository !== undefined && own.login?.toLowerCase() !== author.toLowerCase();

export async function readBundle(ctx: ServerContext, person: Person, issue: IssueRow): Promise<PullRequestBundle> {
  const { repository, number } = locate(ctx, issue);
  // The pages of files follow each other and need only the number, so they begin first; the checks need the head.
  const [files, { pull, own, discussion }] = await Promise.all([
    readFiles(repository, number),
    pullRequestFor(ctx, person, issue).then(async (found) => ({
      ...found,
      discussion: await readDiscussion(repository, found.pull),
    })),
  ]);
  const { reviews, comments } = withOwnReviews(ctx.db, issue.id, discussion);
  const { headSha: _, awaitsReview, ...detail } = pull;
  const login = own.login;
  return {
    detail: { ...detail, reviewDecision: reviewDecision(reviews, awaitsReview) },
    files,
    filesTruncated: files.length < pull.changedFiles,
    reviews: reviews.map(({ isInsider: _, reviewer: __, ...review }) => review),
    comments: comments.map(({ isInsider: _, reviewId: __, ...comment }) => comment),
    checks: discussion.checks,
    checkRollup: rollUp(discussion.checks),
    // The connection that read this can always post it.
    reviewer: { login, reviewsAs: reviewsInOwnName(own, pull) ? own.login : PRODUCT, canReview: true },
  };
}

export function requireOpen({ state }: PullRequestHead): void {
  if (state === 'merged' || state === 'closed') throw conflict(`This pull request is ${state} already.`);
}

export async function mergeIssue(
  ctx: ServerContext,
  person: Person,
  issue: IssueRow,
  method: MergeMethod,
): Promise<MergeResult> {
  const { repository, pull, own } = await pullRequestFor(ctx, person, issue, { fresh: true });
  requireOpen(pull);
  if (pull.draft) throw conflict('This pull request is a draft. Mark it ready on GitHub first.');
  const result = await mergePullRequest(repository, pull.number, method, own.repository);
  if (result.merged) finishIssue(ctx, issue.id, `${person.name} merged pull request #${pull.number}`);
  return result;
}
