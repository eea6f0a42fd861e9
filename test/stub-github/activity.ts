/*
 * Answers for the lists of issues and commits and for comparisons, from two sources: arrays in
 * memory and the real git repositories. Issues live here, while pull requests sit in the array
 * that `servePulls` owns; both take their numbers from one sequence for each repository. A test
 * adds to them with `openIssue` and `openPull`, and the next request shows the change. Commits are
 * read from git anew for each request.
 */
import { changedFiles } from './diff';
import { githubTime, type Pulls, userOf } from './pulls';
import { type Repositories, repositoryOf } from './repositories';
import { notFound, paged, Reply, type Router } from './router';

interface Issue {
  repository: string;
  number: number;
  title: string;
  state: 'open' | 'closed';
}

/** What goes on in a repository: its issues, among which its pull requests count too, and its commits. */
export function serveActivity({ route }: Router, { git, headOf, reached }: Repositories, { pulls }: Pulls) {
  const issues: Issue[] = [];
  // With issues 1 and 2 and pull request 3 in a repository the next number is 4. Other
  // repositories don't count, and the 0 makes the first number 1.
  const nextNumber = (repository: string) =>
    1 + Math.max(0, ...[...issues, ...pulls].flatMap((each) => (each.repository === repository ? each.number : [])));

  route('GET /repos/:owner/:repo/issues', (request) => {
    const { fullName } = reached(request);
    const { state = 'open' } = request.query;
    // Highest number first. Only a pull request has a `head`, and that is what earns it the
    // `pull_request` field by which a client tells it from an issue.
    const wanted = [...issues, ...pulls]
      .filter((each) => each.repository === fullName && (state === 'all' || each.state === state))
      .sort((a, b) => b.number - a.number)
      .map(({ repository: _, ...each }) => ({
        number: each.number,
        title: each.title,
        state: each.state,
        body: null,
        html_url: `https://github.com/${fullName}/issues/${each.number}`,
        user: userOf('author'),
        labels: [{ name: 'bug' }],
        created_at: githubTime(),
        ...('head' in each && { pull_request: {} }),
      }));
    return paged(wanted, request);
  });

  // A line is a hash of 40 characters, a space and the subject, hence the cuts at 40 and 41. The
  // closing `--` keeps git from taking a range for a path. No output gives an empty list.
  const commitsOf = (fullName: string, ...range: string[]) =>
    git(fullName, 'log', '--format=%H %s', ...range, '--')
      .split('\n')
      .filter(Boolean)
      .map((line) => ({
        sha: line.slice(0, 40),
        html_url: `https://github.com/${fullName}/commit/${line.slice(0, 40)}`,
        author: userOf('author'),
        commit: { message: line.slice(41) },
      }));

  route('GET /repos/:owner/:repo/commits', (request) => {
    const { fullName, defaultBranch = 'main' } = reached(request);
    // Has to come before the log, which fails on a branch without commits.
    if (!headOf(fullName, defaultBranch)) return new Reply(409, { message: 'Git Repository is empty.' });
    return paged(commitsOf(fullName, request.query.sha ?? defaultBranch), request);
  });

  route('GET /repos/:owner/:repo/compare/:range', (request) => {
    // Outside the `try`, so that a refusal of its own isn't turned into "not found".
    reached(request);
    try {
      const [repository, range] = [repositoryOf(request), request.params.range!];
      // For `git log` three dots would also list what only the base has: `main...work` becomes
      // `main..work`, oldest first. The files get the range as it came.
      return {
        commits: commitsOf(repository, '--reverse', range.replace('...', '..')),
        files: changedFiles((...args) => git(repository, ...args), range),
      };
    } catch {
      throw notFound();
    }
  });

  return {
    openIssue(repository: string, title: string, state: Issue['state'] = 'open'): void {
      issues.push({ repository, number: nextNumber(repository), title, state });
    },
    /** One that somebody opened on GitHub's own site. */
    openPull(repository: string, title: string, state: Issue['state'] = 'open'): void {
      // Taken before the push and used twice: number 4 has the head `work-4`. No branch is made
      // here.
      const number = nextNumber(repository);
      pulls.push({
        repository,
        number,
        title,
        state,
        author: 'author',
        head: `work-${number}`,
        base: 'main',
        body: '',
      });
    },
  };
}
