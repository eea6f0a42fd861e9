import { execFileSync } from 'node:child_process';
import { cpSync, existsSync, mkdtempSync, readFileSync, statSync } from 'node:fs';
import { devNull, tmpdir } from 'node:os';
import { join } from 'node:path';
import { removeFolder } from '../remove-folder';
import type { Accounts, Repository } from './accounts';
import { type GithubRequest, notFound, type Router } from './router';

/** By path; null removes the file. */
export type Files = Record<string, string | Buffer | null>;

export type Repositories = Omit<ReturnType<typeof serveRepositories>, 'removeRepositories'>;

export const repositoryOf = ({ params }: GithubRequest) => `${params.owner}/${params.repo}`;

const NAME = 'GitHub';
const EMAIL = 'noreply@example.com';

function runGit(cwd: string, args: string[], input?: Buffer): string {
  const identity = ['-c', `user.name=${NAME}`, '-c', `user.email=${EMAIL}`];
  const env = { ...process.env, GIT_CONFIG_GLOBAL: devNull };
  const options = { cwd, env, input, encoding: 'utf8', stdio: 'pipe', maxBuffer: 2 ** 28 } as const;
  return execFileSync('git', [...identity, ...args], options);
}

/** Real bare repositories, in a folder that is made with the first of them. */
export function serveRepositories({ route }: Router, { loginOf, repositories }: Accounts) {
  let root = '';
  const gitRoot = () => (root ||= mkdtempSync(join(tmpdir(), 'github-')));
  const barePath = (fullName: string) => join(gitRoot(), `${fullName}.git`);

  /** Runs git in the bare repository. */
  const git = (fullName: string, ...args: string[]) => runGit(barePath(fullName), args);
  const hasGit = (fullName: string) => root !== '' && existsSync(barePath(fullName));

  /**
   * The commit of a branch; empty when there is no such branch. Nearly every answer asks for it, so it is read without a
   * process of git's.
   */
  function headOf(fullName: string, branch: string): string {
    const file = join(barePath(fullName), 'refs/heads', branch);
    return existsSync(file) && statSync(file).isFile() ? readFileSync(file, 'utf8').trim() : '';
  }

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

  /** A commit of somebody else's, in one process. A new branch starts from the default one. */
  function commitFiles(fullName: string, branch: string, files: Files, message = 'Change files'): void {
    const [, first] = /refs\/heads\/(.+)/.exec(readFileSync(join(barePath(fullName), 'HEAD'), 'utf8'))!;
    const start = headOf(fullName, branch) || headOf(fullName, first!);
    const data = (content: string | Buffer) => [`data ${Buffer.byteLength(content)}\n`, content, '\n'];
    const changes = Object.entries(files).flatMap(([path, content]) =>
      content === null ? [`D ${path}\n`] : [`M 100644 inline ${path}\n`, ...data(content)],
    );
    const commit = [`commit refs/heads/${branch}\ncommitter ${NAME} <${EMAIL}> now\n`, ...data(`${message}\n`)];
    const parts = [...commit, start && `from ${start}\n`, ...changes].map((part) => Buffer.from(part));
    runGit(barePath(fullName), ['fast-import', '--quiet', '--date-format=now'], Buffer.concat(parts));
  }

  /** By what they began with: the next repository like them is a copy. */
  const templates = new Map<string, string>();

  /** A repository with one commit; answers its address. */
  function createRepository(fullName: string, files: Files, more: Omit<Repository, 'fullName'> = {}): string {
    const { defaultBranch = 'main' } = more;
    const start = JSON.stringify([defaultBranch, files]);
    if (!templates.has(start)) {
      const template = `.templates/${templates.size}`;
      runGit(gitRoot(), ['init', '-q', '--bare', '-b', defaultBranch, barePath(template)]);
      commitFiles(template, defaultBranch, files, 'Begin');
      templates.set(start, template);
    }
    cpSync(barePath(templates.get(start)!), barePath(fullName), { recursive: true });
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

  route('GET /repos/:owner/:repo/collaborators/:login/permission', (request) => {
    const { private: isPrivate, writers = [] } = reached(request);
    const { owner, login } = request.params;
    const permission = login === owner ? 'admin' : writers.includes(login!) ? 'write' : isPrivate ? 'none' : 'read';
    return { permission, role_name: permission, user: { login, avatar_url: '', role_name: permission } };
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
