import type { MergeInput } from '../../common/api/issues';
import { type MergeResult, openChecks, openChecksInWords, type PullRequestBundle } from '../../common/pull-requests';
import { shorten } from '../../common/shorten';
import type { Person, ServerContext } from '../core/app';
import { conflict } from '../core/failure';
import { notePullState, pullNumber } from '../github/opened-pulls';
import { mergePullRequest } from '../github/pull-requests';
import { readCache } from '../github/read-cache';
import {
  type PullRequestHead,
  readChecks,
  readDiscussion,
  readFiles,
  readPullRequest,
  rollUp,
} from '../github/read-pull-request';
import { type GithubRepository, githubRepository, workspaceRepository } from '../github/repository';
import { githubLogin, githubToken } from '../keys/github';
import { workspaceOf } from '../workspaces/workspace-of';
import { dropIssue, finishIssue, reopenIssue } from './actions';
import { type IssueRow, issueFor } from './issue';
import { lastLook, latestVerdicts, ofTeam, reviewDecision, withOwnReviews } from './review';

/** What `postedAs` and `reviewsAs` say of a review under the product's name. */
export const PRODUCT = 'nuvra';

export function locate(ctx: ServerContext, issue: IssueRow) {
  const number = pullNumber(issue.pr_url);
  if (!number) throw conflict('This issue has no pull request yet.');
  return { repository: workspaceRepository(ctx, issue.org_id, issue.repo_url), number };
}

/** The issue's pull request through the workspace's connection. The issue follows one that was merged or closed. */
export async function loadPullRequest(ctx: ServerContext, issue: IssueRow, options?: { fresh: boolean }) {
  const { repository, number } = locate(ctx, issue);
  const pull = await readPullRequest(repository, number, options);
  if (pull.state === 'merged')
    finishIssue(ctx, issue.id, `Pull request #${number} was merged on GitHub`, pull.mergedAt);
  else if (pull.state === 'closed')
    dropIssue(ctx, issue.id, `Pull request #${number} was closed on GitHub without merging`);
  else reopenIssue(ctx, issue.id, `Pull request #${number} was opened again on GitHub`);
  // Last, so that a failure has it looked at again. Its repository may have another name by now.
  notePullState(ctx.db, { ...pull, url: issue.pr_url! });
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

export async function readBundle(
  ctx: ServerContext,
  person: Person,
  issue: IssueRow,
  { fresh = false, since = lastLook(ctx.db, issue.id, person) }: { fresh?: boolean; since?: string } = {},
): Promise<PullRequestBundle> {
  if (fresh) readCache(ctx).expire();
  const { repository, number } = locate(ctx, issue);
  // The pages of files follow each other and need only the number, so they begin first; the checks need the head.
  const [files, { pull, own, discussion }] = await Promise.all([
    readFiles(repository, number),
    pullRequestFor(ctx, person, issue).then(async (found) => ({
      ...found,
      discussion: await readDiscussion(repository, found.pull),
    })),
  ]);
  const isNews = since && !isHead(pull, since);
  const { reviews, comments } = withOwnReviews(ctx.db, issue.id, discussion);
  const verdicts = await ofTeam(repository, latestVerdicts(reviews));
  const { awaitsReview, ...detail } = pull;
  const login = own.login;
  return {
    detail: { ...detail, reviewDecision: reviewDecision(verdicts, awaitsReview) },
    files,
    filesTruncated: files.length < pull.changedFiles,
    reviews: reviews.map(({ isInsider: _, reviewer: __, ...review }) => review),
    comments: comments.map(({ isInsider: _, reviewId: __, code: ___, ...comment }) => comment),
    checks: discussion.checks,
    checkRollup: rollUp(discussion.checks),
    // The connection that read this can always post it.
    reviewer: { login, reviewsAs: reviewsInOwnName(own, pull) ? own.login : PRODUCT, canReview: true },
    ...(isNews && { since: { headSha: since, news: await newsSince(repository, pull, since) } }),
  };
}

export function requireOpen({ state }: PullRequestHead): void {
  if (state === 'merged' || state === 'closed') throw conflict(`This pull request is ${state} already.`);
}

const isHead = ({ headSha }: PullRequestHead, shown: string) => headSha.startsWith(shown.toLowerCase());

const MAX_NAMED = 3;

async function newsSince(repository: GithubRepository, pull: PullRequestHead, shown: string): Promise<string> {
  const messages = await repository.messagesBetween(shown, pull.headSha).catch(() => []);
  const named = messages.slice(-MAX_NAMED).map((message) => `“${shorten(message.split('\n')[0]!, 80)}”`);
  const more = messages.length > named.length ? ` and ${messages.length - named.length} more` : '';
  return named.length > 0 ? `new commits came: ${named.join(', ')}${more}` : 'its commits were changed';
}

/** Refuses what was decided by another state of the pull request than `pull` is in, and says what came since. */
export async function requireHead(
  ctx: ServerContext,
  repository: GithubRepository,
  pull: PullRequestHead,
  shown = pull.headSha,
): Promise<void> {
  if (isHead(pull, shown)) return;
  readCache(ctx).expire();
  const news = await newsSince(repository, pull, shown);
  throw conflict(
    `Nothing was sent. Since you loaded this pull request, ${news}. Look at them first.`,
    'pull_request_moved',
  );
}

/** Refuses a merge when a check speaks against it that the person wasn't `told` of. One that runs again is no news. */
async function requireChecks(
  ctx: ServerContext,
  repository: GithubRepository,
  { headSha }: PullRequestHead,
  told: NonNullable<MergeInput['toldChecks']>,
): Promise<void> {
  readCache(ctx).expire();
  const isTold = (name: string, state: string) =>
    told.some((each) => each.name === name && (each.state === state || state === 'pending'));
  const news = openChecks(await readChecks(repository, headSha)).filter(({ name, state }) => !isTold(name, state));
  if (news.length === 0) return;
  throw conflict(
    `Nothing was merged. The checks have changed since you loaded this pull request. ${openChecksInWords(news)}`,
  );
}

export async function mergeIssue(
  ctx: ServerContext,
  person: Person,
  issue: IssueRow,
  { method, headSha, toldChecks }: MergeInput,
): Promise<MergeResult> {
  const { repository, pull, own } = await pullRequestFor(ctx, person, issue, { fresh: true });
  requireOpen(pull);
  if (pull.draft) throw conflict('This pull request is a draft. Mark it ready on GitHub first.');
  await requireHead(ctx, repository, pull, headSha);
  if (toldChecks) await requireChecks(ctx, repository, pull, toldChecks);
  const result = await mergePullRequest(repository, pull.number, method, {
    sha: pull.headSha,
    preferred: own.repository,
  });
  // A push between the two requests is no fault of the pull request's.
  const now = !result.merged && (await readPullRequest(repository, pull.number, { fresh: true }).catch(() => null));
  if (now && now.state === 'merged') return { merged: false, message: 'Somebody else has just merged it.' };
  if (now) await requireHead(ctx, repository, now, pull.headSha);
  if (result.merged) {
    finishIssue(ctx, issue.id, `${person.name} merged pull request #${pull.number}`);
    notePullState(ctx.db, { ...pull, url: issue.pr_url!, state: 'merged', mergedAt: Date.now() });
  }
  return result;
}
