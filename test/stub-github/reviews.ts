/*
 * Keeps reviews, comments, check runs and commit statuses in memory and answers the routes that
 * read and add them. A submitted review is checked in full against the diff of its pull request
 * before anything is stored; then the review is added, and after it the comments on lines, which
 * carry its id. The same adding functions and the lists themselves are returned for use outside
 * the routes. Adding a review or a comment also marks the pull request as updated.
 */
import type { Accounts } from './accounts';
import { hunkUntil, shownLines } from './diff';
import { githubTime, type PullRequest, type Pulls, userOf } from './pulls';
import { paged, Reply, type Router } from './router';

interface Said {
  /** Null for a deleted account. */
  login: string | null;
  body: string;
  /** "COLLABORATOR" unless given; anybody else is "NONE". */
  association?: string;
}

type Review = Said & { state: string; commitId?: string };
/** With a path it stands on a line of the new file, or of the former one with the side "LEFT". */
type Comment = Said & {
  /**
   * Without a path it is a comment on the pull request as a whole; this alone tells the two kinds
   * apart.
   */
  path?: string;
  line?: number;
  side?: 'LEFT' | 'RIGHT';
  /** Of several lines, the first. */
  from?: { line: number; side?: 'LEFT' | 'RIGHT' };
  /**
   * Hides the current line in answers, while the original one is still told.
   */
  isOutdated?: boolean;
  reviewId?: number;
  /** The code above it when it was written. */
  hunk?: string;
};
/**
 * `pull` is the very object from the list of pull requests, as the routes compare by identity.
 */
type Stored<T> = T & { id: number; pull: PullRequest; at: string };

/**
 * From the event that a request names to the state that the stored review has.
 */
const STATES: Record<string, string> = {
  APPROVE: 'APPROVED',
  REQUEST_CHANGES: 'CHANGES_REQUESTED',
  COMMENT: 'COMMENTED',
};

const unprocessable = (reason: string) => new Reply(422, { message: 'Unprocessable Entity', errors: [reason] });

const asSaid = ({ id, login, body, association = 'COLLABORATOR' }: Stored<Said>) => ({
  id,
  user: userOf(login),
  body,
  author_association: association,
});
const asReview = (review: Stored<Review>) => ({ ...asSaid(review), state: review.state, submitted_at: review.at });
/**
 * Only a comment on a line gets the fields about its place. The `line` of an outdated one is
 * undefined and so drops out of the JSON, whereas `start_line` stays as null.
 */
const asComment = (comment: Stored<Comment>) => ({
  ...asSaid(comment),
  created_at: comment.at,
  ...(comment.path && {
    path: comment.path,
    line: comment.isOutdated ? undefined : comment.line,
    original_line: comment.line,
    start_line: comment.isOutdated ? null : (comment.from?.line ?? null),
    original_start_line: comment.from?.line ?? null,
    side: comment.side ?? 'RIGHT',
    start_side: comment.from ? (comment.from.side ?? 'RIGHT') : null,
    subject_type: 'line',
    diff_hunk: comment.hunk,
    pull_request_review_id: comment.reviewId ?? null,
  }),
});

/** What people and checks say about pull requests. The checks are those of every commit. */
export function serveReviews({ route }: Router, { loginOf }: Accounts, { pullOf, asAnswered, compare }: Pulls) {
  const reviews: Stored<Review>[] = [];
  const comments: Stored<Comment>[] = [];
  // Nothing in here fills this list or the next; whoever holds the returned object does.
  const checkRuns: { name: string; status: string; conclusion: string | null; title?: string }[] = [];
  const statuses: { context: string; state: string; description?: string }[] = [];

  // Whoever has reviewed is no longer among the requested reviewers.
  function addReview(pull: PullRequest, review: Review): Stored<Review> {
    reviews.push({ ...review, id: reviews.length + 1, pull, at: githubTime() });
    pull.updatedAt = githubTime();
    pull.requestedReviewers = pull.requestedReviewers?.filter((login) => login !== review.login);
    return reviews.at(-1)!;
  }

  function addComment(pull: PullRequest, comment: Comment): void {
    // The two kinds are numbered apart.
    const id = comments.filter(({ path }) => !path === !comment.path).length + 1;
    // The hunk is taken from the diff as it is now and stored, so a later push doesn't change it.
    // It is empty when the file isn't in the diff or the patch doesn't show the line.
    const { path, line = 0, side = 'RIGHT' } = comment;
    const file = path && compare(pull).files.find(({ filename }) => filename === path);
    const hunk = file ? hunkUntil(file.patch, line, side) : '';
    // A hunk that the comment brings along replaces the computed one, while id, pull request and
    // time are set here in any case.
    comments.push({ hunk, ...comment, id, pull, at: githubTime() });
    pull.updatedAt = githubTime();
  }

  route('GET /repos/:owner/:repo/pulls/:number/reviews', (request) => {
    const wanted = pullOf(request);
    return paged(reviews.filter(({ pull }) => pull === wanted).map(asReview), request);
  });
  // Both addresses take the number of a pull request: "pulls" lists the comments on lines,
  // "issues" the ones without a path.
  for (const kind of ['pulls', 'issues']) {
    route(`GET /repos/:owner/:repo/${kind}/:number/comments`, (request) => {
      const wanted = pullOf(request);
      const found = comments.filter(({ pull, path }) => pull === wanted && !path === (kind === 'issues'));
      return paged(found.map(asComment), request);
    });
  }

  // All checks come before the first change, so a refused review leaves nothing behind, not even
  // some of its comments.
  route('POST /repos/:owner/:repo/pulls/:number/reviews', (request) => {
    const [pull, login] = [pullOf(request), loginOf(request)];
    const { event, body = '' } = request.body;
    const onLines: { path: string; line: number; body: string }[] = request.body.comments ?? [];
    // Authors may only comment on their own pull request.
    if (login === pull.author && event !== 'COMMENT') {
      return unprocessable(
        `Review Can not ${event === 'APPROVE' ? 'approve' : 'request changes on'} your own pull request`,
      );
    }
    // Comments on lines don't make up for a missing text; only an approval can do without.
    if (!body && event !== 'APPROVE') return unprocessable('Review body is missing');
    for (const { path, line } of onLines) {
      const file = compare(pull).files.find(({ filename }) => filename === path);
      if (!file) return unprocessable('Path could not be resolved');
      // Lines count in the new file, and unchanged ones around a change are fine too. A hunk "@@
      // -10,2 +10,3 @@" shows 10, 11 and 12, so 13 is refused. A binary file has no patch and
      // shows no lines.
      if (!shownLines(file.patch).includes(line)) return unprocessable('Line could not be resolved');
    }
    // Left undefined, the association becomes "COLLABORATOR" in the answer, through the default in
    // `asSaid`.
    const from = { login, association: login.endsWith('[bot]') ? 'NONE' : undefined };
    // Stored before its comments, because they need its id.
    const review = addReview(pull, { ...from, body, state: STATES[event]!, commitId: request.body.commit_id });
    for (const { path, line, body } of onLines) addComment(pull, { ...from, path, line, body, reviewId: review.id });
    return asReview(review);
  });

  route('POST /repos/:owner/:repo/pulls/:number/requested_reviewers', (request) => {
    const pull = pullOf(request);
    const wanted: string[] = request.body.reviewers;
    if (wanted.includes(pull.author)) {
      return new Reply(422, { message: 'Review cannot be requested from pull request author.' });
    }
    // The set drops repeated names and keeps the order, earlier requests first. Someone who has
    // already reviewed can be requested again.
    pull.requestedReviewers = [...new Set([...(pull.requestedReviewers ?? []), ...wanted])];
    return new Reply(201, asAnswered(pull));
  });

  route('GET /repos/:owner/:repo/commits/:sha/check-runs', (request) => {
    loginOf(request);
    // The title moves into `output`, where it is null if there is none.
    const runs = checkRuns.map(({ title = null, ...run }) => ({ ...run, output: { title } }));
    // The count is that of the whole list, not of the page.
    return paged(runs, request, (page) => ({ total_count: runs.length, check_runs: page }));
  });
  route('GET /repos/:owner/:repo/commits/:sha/status', (request) => {
    loginOf(request);
    const states = statuses.map(({ state }) => (state === 'error' ? 'failure' : state));
    // The worst state wins, and an "error" counts as a failure: success, pending and error
    // together give "failure". With no statuses at all it is "pending".
    const state = ['failure', 'pending', 'success'].find((each) => states.includes(each)) ?? 'pending';
    // A description of its own replaces the null.
    const listed = statuses.map((status) => ({ description: null, ...status }));
    return paged(listed, request, (page) => ({ state, total_count: listed.length, statuses: page }));
  });

  return { reviews, comments, checkRuns, statuses, addReview, addComment };
}
