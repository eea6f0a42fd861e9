import { execFileSync } from 'node:child_process';
import { existsSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { devNull, tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { removeFolder } from '../remove-folder';
import type { Accounts, Repository } from './accounts';
import { type GithubRequest, notFound, type Router } from './router';

/** By path; null removes the file. */
export type Files = Record<string, string | Buffer | null>;

export type Repositories = Omit<ReturnType<typeof serveRepositories>, 'removeRepositories'>;

export const repositoryOf = ({ params }: GithubRequest) => `${params.owner}/${params.repo}`;

function runGit(cwd: string, args: string[]): string {
  const identity = ['-c', 'user.name=GitHub', '-c', 'user.email=noreply@example.com'];
  const env = { ...process.env, GIT_CONFIG_GLOBAL: devNull };
  return execFileSync('git', [...identity, ...args], { cwd, env, encoding: 'utf8', stdio: 'pipe', maxBuffer: 2 ** 28 });
}

/** Real bare repositories, in a folder that is made with the first of them. */
export function serveRepositories({ route }: Router, { loginOf, repositories }: Accounts) {
  let root = '';
  const gitRoot = () => (root ||= mkdtempSync(join(tmpdir(), 'github-')));
  const barePath = (fullName: string) => join(gitRoot(), `${fullName}.git`);

  /** Runs git in the bare repository. */
  const git = (fullName: string, ...args: string[]) => runGit(barePath(fullName), args);
  const hasGit = (fullName: string) => root !== '' && existsSync(barePath(fullName));

  /** The commit of a branch; empty when there is no such branch. */
  const headOf = (fullName: string, branch: string) =>
    git(fullName, 'for-each-ref', '--format=%(refname) %(objectname)', `refs/heads/${branch}`)
      .split('\n')
      .find((line) => line.startsWith(`refs/heads/${branch} `))
      ?.split(' ')[1] ?? '';

  /** Has `work` change a clone, whose HEAD then becomes the branch. */
  function changeBranch(
    fullName: string,
    branch: string,
    work: (git: (...args: string[]) => string, folder: string) => void,
  ) {
    const folder = mkdtempSync(join(gitRoot(), 'clone-'));
    try {
      const inClone = (...args: string[]) => runGit(folder, args);
      inClone('clone', '-q', barePath(fullName), '.');
      if (headOf(fullName, branch)) inClone('checkout', '-q', branch, '--');
      work(inClone, folder);
      inClone('push', '-q', 'origin', `HEAD:refs/heads/${branch}`);
    } finally {
      removeFolder(folder);
    }
  }

  /** A commit of somebody else's. A new branch starts from the default one. */
  function commitFiles(fullName: string, branch: string, files: Files, message = 'Change files'): void {
    changeBranch(fullName, branch, (inClone, folder) => {
      for (const [path, content] of Object.entries(files)) {
        mkdirSync(dirname(join(folder, path)), { recursive: true });
        if (content === null) rmSync(join(folder, path));
        else writeFileSync(join(folder, path), content);
      }
      inClone('add', '-A');
      inClone('commit', '-q', '-m', message);
    });
  }

  /** A repository with one commit; answers its address. */
  function createRepository(fullName: string, files: Files, more: Omit<Repository, 'fullName'> = {}): string {
    const { defaultBranch = 'main' } = more;
    runGit(gitRoot(), ['init', '-q', '--bare', '-b', defaultBranch, barePath(fullName)]);
    commitFiles(fullName, defaultBranch, files, 'Begin');
    repositories.push({ fullName, ...more });
    return `https://github.com/${fullName}`;
  }

  /** The repository of a request, if its token reaches it. */
  function reached(request: GithubRequest): Repository {
    const login = loginOf(request);
    const found = repositories.find(({ fullName }) => fullName === repositoryOf(request));
    if (!found || found.logins?.includes(login) === false) throw notFound();
    return found;
  }

  /** The same for what GitHub also tells those without a token, unless the repository is private. */
  function readable(request: GithubRequest): Repository {
    if (request.token) return reached(request);
    const found = repositories.find(({ fullName }) => fullName === repositoryOf(request));
    if (!found || found.private) throw notFound();
    return found;
  }

  route('GET /repos/:owner/:repo', (request) => {
    const { fullName, defaultBranch = 'main', private: isPrivate = false, license } = readable(request);
    const forkOf = { parent: undefined, source: undefined };
    return {
      full_name: fullName,
      default_branch: defaultBranch,
      private: isPrivate,
      language: null,
      ...forkOf,
      ...(license && { license: { spdx_id: license } }),
    };
  });

  route('GET /repos/:owner/:repo/git/ref/heads/*branch', (request) => {
    const { fullName, defaultBranch = 'main' } = reached(request);
    const branch = request.params.branch!;
    // One that is only listed has its default branch.
    const sha = hasGit(fullName) ? headOf(fullName, branch) : branch === defaultBranch && '0'.repeat(40);
    return sha ? { ref: `refs/heads/${branch}`, object: { type: 'commit', sha } } : notFound();
  });

  return {
    createRepository,
    commitFiles,
    changeBranch,
    git,
    hasGit,
    headOf,
    barePath,
    reached,
    readable,
    /** The setting by which git takes github.com for these repositories. */
    insteadOf: () => `url.file://${gitRoot()}/.insteadOf=https://github.com/`,
    removeRepositories: () => void (root && removeFolder(root)),
  };
}
