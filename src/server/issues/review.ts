import type { PullRequestDetail, ReviewVerdict } from '../../common/pull-requests';
import type { Person } from '../core/app';
import type { Database } from '../core/database';
import type { CommentedCode, GithubComment, GithubReview } from '../github/read-pull-request';
import type { GithubRepository } from '../github/repository';

/** A review that was written here. */
interface ReviewRow {
  review_id: string;
  person_id: string;
  person_name: string;
  verdict: ReviewVerdict;
  is_proxied: number;
}

export const VERDICTS: Record<ReviewVerdict, { event: string; state: string; by: string }> = {
  approve: { event: 'APPROVE', state: 'APPROVED', by: 'Approved by' },
  request_changes: { event: 'REQUEST_CHANGES', state: 'CHANGES_REQUESTED', by: 'Changes requested by' },
  comment: { event: 'COMMENT', state: 'COMMENTED', by: 'Comment by' },
};

/** How a review begins that GitHub shows under another name. */
export const signatureOf = (verdict: ReviewVerdict, name: string) => `${VERDICTS[verdict].by} ${name} in Nuvra`;

export function insertReview(
  db: Database,
  issueId: string,
  person: Person,
  review: { id: number; verdict: ReviewVerdict; isProxied: boolean },
): void {
  // The issue may have been deleted while GitHub answered.
  db.prepare(
    `INSERT OR REPLACE INTO issue_reviews (issue_id, review_id, person_id, person_name, verdict, is_proxied)
     SELECT id, ?, ?, ?, ?, ? FROM issues WHERE id = ?`,
  ).run(String(review.id), person.id, person.name, review.verdict, +review.isProxied, issueId);
}

export const saveLook = (db: Database, issueId: string, person: Person, headSha: string) =>
  db.prepare('INSERT OR REPLACE INTO issue_looks VALUES (?, ?, ?)').run(issueId, person.id, headSha);

/** The head that somebody has looked at last, on whichever computer. */
export const lastLook = (db: Database, issueId: string, person: Person) =>
  db
    .prepare<string[], string>('SELECT head_sha FROM issue_looks WHERE issue_id = ? AND person_id = ?')
    .pluck()
    .get(issueId, person.id);

/** Whether a review on GitHub is one that was written here. */
export const isReviewOf = (db: Database, issueId: string, reviewId: string): boolean =>
  db.prepare('SELECT 1 FROM issue_reviews WHERE issue_id = ? AND review_id = ?').get(issueId, reviewId) !== undefined;

/** `reviewer` is the same for all reviews of one person, whichever account posted them. */
export type KnownReview = GithubReview & { reviewer: string };

/** Gives what was written here its real author and verdict, and counts it as the team's own. */
export function withOwnReviews(
  db: Database,
  issueId: string,
  found: { reviews: GithubReview[]; comments: GithubComment[] },
) {
  const rows = db.prepare<[string], ReviewRow>('SELECT * FROM issue_reviews WHERE issue_id = ?').all(issueId);
  const own = new Map(rows.map((row) => [row.review_id, row]));
  const authorOf = (row: ReviewRow) => ({
    isInsider: true,
    ...(row.is_proxied && { author: row.person_name, authorAvatarUrl: '' }),
  });
  const membersByLogin = new Map(
    found.reviews.flatMap(({ id, author }) =>
      own.get(id)?.is_proxied === 0 ? [[author, own.get(id)!.person_id]] : [],
    ),
  );

  const reviews = found.reviews.map((review): KnownReview => {
    const row = own.get(review.id);
    if (!row) return { ...review, reviewer: membersByLogin.get(review.author) ?? review.author };
    const known = { ...review, ...authorOf(row), reviewer: row.person_id };
    if (!row.is_proxied) return known;
    return {
      ...known,
      state: review.state === 'DISMISSED' ? review.state : VERDICTS[row.verdict].state,
      body: review.body.replace(signatureOf(row.verdict, row.person_name), '').trim(),
    };
  });
  const comments = found.comments.map((comment) => {
    const row = own.get(comment.reviewId ?? '');
    return row ? { ...comment, ...authorOf(row) } : comment;
  });
  return { reviews, comments };
}

/** On a public repository thousands may comment. Those with a verdict come first. */
const MAX_ASKED = 50;

/**
 * Leaves out what strangers wrote. GitHub calls a private member of an organisation a "CONTRIBUTOR" like anybody whose
 * change was once taken: whom it doesn't call the repository's own counts by whether they may write there.
 */
export async function ofTeam<T extends { author: string; isInsider: boolean }>(
  repository: GithubRepository,
  said: T[],
): Promise<T[]> {
  const others = said.flatMap(({ isInsider, author }) => (isInsider || !author ? [] : author));
  const asked = [...new Set(others)].slice(0, MAX_ASKED);
  const answers = await Promise.all(asked.map((login) => repository.mayWrite(login)));
  const writers = new Set(asked.filter((_, at) => answers[at]));
  return said.filter(({ isInsider, author }) => isInsider || writers.has(author));
}

/** The lines as git counts them: removed ones have no number in the new file. */
function placeOf(path: string, { from, to, isOutdated }: Partial<CommentedCode>): string {
  const named = ({ line, isFormer }: NonNullable<typeof to>) => `${isFormer ? 'old ' : ''}line ${line}`;
  const lines = from && to ? `, ${named(from)} to ${named(to)}` : to?.isFormer ? `, ${named(to)}` : to && `:${to.line}`;
  return `${path}${lines ?? ''}${isOutdated ? ', as it was then' : ''}`;
}

const REVIEW_WORDS: Record<string, string> = { APPROVED: 'approved', CHANGES_REQUESTED: 'requested changes' };

/** What the team has said on the pull request, here or on GitHub's own site. */
export async function saidByTeam(
  db: Database,
  issueId: string,
  repository: GithubRepository,
  found: Parameters<typeof withOwnReviews>[2],
) {
  const { reviews, comments } = withOwnReviews(db, issueId, found);
  return ofTeam(repository, [
    ...reviews
      .filter(({ state, body }) => state !== 'PENDING' && state !== 'DISMISSED' && (body || state !== 'COMMENTED'))
      .map((review) => ({
        ...review,
        at: review.submittedAt ?? 0,
        what: REVIEW_WORDS[review.state] ?? 'reviewed',
        on: '',
      })),
    ...comments.map(({ path, code, ...comment }) => ({
      ...comment,
      at: comment.createdAt,
      what: path ? `commented on ${placeOf(path, code ?? {})}` : 'commented',
      on: code?.hunk ?? '',
    })),
  ]);
}

/** One for each reviewer. GitHub lists reviews oldest first. */
export function latestVerdicts(reviews: KnownReview[]): KnownReview[] {
  const verdicts = reviews.filter(({ state }) => state !== 'COMMENTED' && state !== 'PENDING');
  return [...new Map(verdicts.map((review) => [review.reviewer, review])).values()];
}

export function reviewDecision(verdicts: KnownReview[], awaitsReview: boolean): PullRequestDetail['reviewDecision'] {
  const latest = verdicts.map(({ state }) => state);
  if (latest.includes('CHANGES_REQUESTED')) return 'changes_requested';
  if (latest.includes('APPROVED')) return 'approved';
  return awaitsReview ? 'pending' : 'none';
}
