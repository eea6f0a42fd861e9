/*
 * Keeps pull requests in memory and answers the routes that list, open, edit, show and merge them.
 * What a pull request changes isn't stored: it is worked out from the current commits of its two
 * branches whenever an answer needs it, and remembered by commit range. Merging really changes the
 * base branch through a clone, and then pins the two former commits on the pull request, so that
 * its files can still be told. Handlers find a pull request through one lookup, which throws a 404
 * that the router sends.
 */
import type { Accounts } from './accounts';
import { type ChangedFile, changedFiles } from './diff';
import { type Repositories, repositoryOf } from './repositories';
import { type GithubRequest, notFound, paged, Reply, type Router } from './router';

export interface PullRequest {
  /** Owner and name, such as "team/project". */
  repository: string;
  /**
   * Counted within its repository, from 1.
   */
  number: number;
  state: 'open' | 'closed';
  /** The login that opened it. */
  author: string;
  /**
   * Branch names in the same repository, not commits; a push to either changes what is compared.
   */
  head: string;
  base: string;
  title: string;
  body: string;
  draft?: boolean;
  requestedReviewers?: string[];
  /** When somebody last said something or pushed, and the head then. */
  updatedAt?: string;
  headSeen?: string;
  /** With the commits that base and head had before. */
  merge?: { by: string; at: string; baseSha: string; headSha: string };
}

export type Pulls = ReturnType<typeof servePulls>;

/** GitHub tells times to the second. */
export const githubTime = () => new Date().toISOString().replace(/\.\d+/, '');
/** No pictures: a page that showed one would ask a host outside. Null is a deleted account. */
export const userOf = (login: string | null) => (login === null ? null : { login, avatar_url: '' });

/**
 * The fields of `error` join "resource" in the one entry of `errors`. This returns the reply, so a
 * handler has to return it too.
 */
const invalid = (error: object) =>
  new Reply(422, { message: 'Validation Failed', errors: [{ resource: 'PullRequest', ...error }] });

/** Pull requests. In a repository that `createRepository` made, git says what they hold and whether they merge. */
export function servePulls({ route }: Router, { loginOf }: Accounts, repositories: Repositories) {
  const { git, hasGit, headOf, changeBranch, reached } = repositories;
  const pulls: PullRequest[] = [];
  // Every pull request is answered with this one creation time.
  const openedAt = githubTime();
  // By "base...head" in commit hashes. What two commits hold never changes, so no entry goes
  // stale: a push just leads to another key.
  const compared = new Map<string, { files: ChangedFile[]; hasConflicts: boolean }>();

  // A repository without git skips the check of access, so pull requests can be listed for one
  // that was never created. The result is a new array, which callers may reorder.
  function pullsOf(request: GithubRequest): PullRequest[] {
    loginOf(request);
    if (hasGit(repositoryOf(request))) reached(request);
    return pulls.filter(({ repository }) => repository === repositoryOf(request));
  }

  function pullOf(request: GithubRequest): PullRequest {
    // Parameters are text, so the numbers are compared as text: "7" finds 7, "07" finds nothing.
    const pull = pullsOf(request).find(({ number }) => String(number) === request.params.number);
    if (!pull) throw notFound();
    return pull;
  }

  // Once merged, the pinned commits count, because the base branch then holds the changes and a
  // fresh comparison would come out empty. Without git, or when the head branch is gone, there are
  // no files and no conflicts.
  function compare({ repository, base, head, merge }: PullRequest) {
    const headSha = merge?.headSha ?? (hasGit(repository) ? headOf(repository, head) : '');
    if (!headSha) return { headSha: '0'.repeat(40), files: [], hasConflicts: false };
    const baseSha = merge?.baseSha ?? headOf(repository, base);
    // For the diff, three dots mean from the common ancestor to the head, so commits that only the
    // base has don't show up as changes.
    const range = `${baseSha}...${headSha}`;
    if (!compared.has(range)) {
      let hasConflicts = false;
      try {
        // Merges without a working folder and moves no branch. Git exits with an error on
        // conflicts, which makes the call throw.
        git(repository, 'merge-tree', '--write-tree', baseSha, headSha);
      } catch {
        hasConflicts = true;
      }
      compared.set(range, { files: changedFiles((...args) => git(repository, ...args), range), hasConflicts });
    }
    return { headSha, ...compared.get(range)! };
  }

  function asAnswered(pull: PullRequest) {
    const { repository, number, state, title, body, merge } = pull;
    const { headSha, files, hasConflicts } = compare(pull);
    // Pushes aren't announced here. A new head is noticed when the next answer is built, and that
    // moment becomes the update time; the first answer sets it too.
    if (pull.headSeen !== headSha) Object.assign(pull, { updatedAt: githubTime(), headSeen: headSha });
    return {
      number,
      state,
      title,
      body: body || null,
      draft: pull.draft ?? false,
      html_url: `https://github.com/${repository}/pull/${number}`,
      user: userOf(pull.author),
      head: { ref: pull.head, sha: headSha },
      base: { ref: pull.base },
      requested_reviewers: (pull.requestedReviewers ?? []).map(userOf),
      requested_teams: [],
      created_at: openedAt,
      updated_at: merge?.at ?? pull.updatedAt,
      merged_at: merge?.at ?? null,
      merged: merge !== undefined,
      mergeable: state === 'open' ? !hasConflicts : null,
      additions: files.reduce((sum, file) => sum + file.additions, 0),
      deletions: files.reduce((sum, file) => sum + file.deletions, 0),
      changed_files: files.length,
    };
  }

  /** Also for a test in which somebody merges on GitHub's own site. */
  function mergePull(pull: PullRequest, method: string, by: string): void {
    const { repository, base, head, title, number } = pull;
    // Has to be read before the base branch moves, or `compare` would later see the merged state
    // as the base.
    const before = { baseSha: headOf(repository, base), headSha: headOf(repository, head) };
    changeBranch(repository, base, (inClone) => {
      if (method === 'rebase') {
        // Checks out the head commit and replays its commits on the base. HEAD then stands on the
        // result, and HEAD is what `changeBranch` pushes.
        inClone('rebase', '-q', base, before.headSha);
      } else if (method === 'squash') {
        // This only stages the changes, so the commit has to follow.
        inClone('merge', '-q', '--squash', before.headSha);
        inClone('commit', '-q', '-m', `${title} (#${number})`);
      } else {
        // Makes a merge commit even where the base could simply move forward.
        inClone('merge', '-q', '--no-ff', '-m', `Merge pull request #${number} from ${head}`, before.headSha);
      }
    });
    // If git fails above, this isn't reached and the pull request stays open.
    Object.assign(pull, { state: 'closed', merge: { by, at: githubTime(), ...before } });
  }

  route('GET /repos/:owner/:repo/pulls', (request) => {
    const { state = 'open', head, direction } = request.query;
    const wanted = pullsOf(request)
      .filter((pull) => state === 'all' || pull.state === state)
      .filter((pull) => !head || head === `${request.params.owner}:${pull.head}`);
    // Only the pull requests on the page are turned into answers, so git compares no others.
    return paged(direction === 'desc' ? wanted.reverse() : wanted, request, (page) => page.map(asAnswered));
  });

  route('POST /repos/:owner/:repo/pulls', (request) => {
    const { head, base, title, body = '' } = request.body;
    const repository = repositoryOf(request);
    const others = pullsOf(request);
    // Names the first of the two branches that doesn't exist, the base before the head. Without
    // git this is false and nothing is checked.
    const field = hasGit(repository) && ['base', 'head'].find((name) => !headOf(repository, request.body[name]));
    if (field) return invalid({ code: 'invalid', field });
    // A closed pull request doesn't stand in the way of a new one from the same branch.
    if (others.some((pull) => pull.state === 'open' && pull.head === head)) {
      return invalid({ code: 'custom', message: `A pull request already exists for ${request.params.owner}:${head}.` });
    }
    // Lists the commits that the head has and the base lacks; no output means there is nothing to
    // merge.
    if (hasGit(repository) && !git(repository, 'rev-list', `refs/heads/${base}..refs/heads/${head}`)) {
      return invalid({ code: 'custom', message: `No commits between ${base} and ${head}` });
    }
    // Closed ones count as well, so numbers aren't reused: after two pull requests comes 3.
    const place = { repository, number: others.length + 1 };
    const pull: PullRequest = { ...place, state: 'open', author: loginOf(request), head, base, title, body };
    pulls.push(pull);
    return new Reply(201, asAnswered(pull));
  });

  route('GET /repos/:owner/:repo/pulls/:number', (request) => asAnswered(pullOf(request)));
  route('PATCH /repos/:owner/:repo/pulls/:number', (request) => {
    const pull = pullOf(request);
    // The defaults replace only what wasn't sent. An empty body therefore clears the text, which
    // is then answered as null.
    const { title = pull.title, body = pull.body } = request.body;
    return asAnswered(Object.assign(pull, { title, body }));
  });
  route('GET /repos/:owner/:repo/pulls/:number/files', (request) => paged(compare(pullOf(request)).files, request));

  route('PUT /repos/:owner/:repo/pulls/:number/merge', (request) => {
    const pull = pullOf(request);
    if (pull.draft) return new Reply(405, { message: 'Pull Request is still a draft' });
    if (pull.state !== 'open' || compare(pull).hasConflicts)
      return new Reply(405, { message: 'Pull Request is not mergeable' });
    const { sha } = request.body ?? {};
    // The caller may name the head it has seen; if somebody pushed since, nothing is merged.
    if (sha && sha !== compare(pull).headSha) {
      return new Reply(409, { message: 'Head branch was modified. Review and try the merge again.' });
    }
    mergePull(pull, request.body?.merge_method ?? 'merge', loginOf(request));
    // Read after the merge, so this is the commit that the base branch now ends in.
    return { sha: headOf(pull.repository, pull.base), merged: true, message: 'Pull Request successfully merged' };
  });

  return { pulls, pullOf, asAnswered, compare, mergePull };
}
