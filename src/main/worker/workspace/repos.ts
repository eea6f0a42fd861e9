import { existsSync } from 'node:fs';
import { mkdir } from 'node:fs/promises';
import { dirname, isAbsolute, join } from 'node:path';
import type { WorkerRequests } from '../../../common/worker';
import { credentialHelper, gitCredentialsPath, rememberGithubToken, withGithubToken } from '../git-credentials';
import { OUTSIDE_ROOTS, type WorkRoots } from '../work-roots';
import {
  type CommitIdentity,
  FALLBACK_IDENTITY,
  githubIdentityFromToken,
  resolveCommitIdentity,
} from './commit-identity';
import { commitStaged } from './commit-staged';
import { assertFolder, gitChecked, gitIfAny, gitSoFar, maskCredentials } from './git';
import { assertGitRef, assertRepoUrl } from './git-input';
import { readGitStatus } from './git-status';

const LOCAL = { timeout: 120_000 };
const REMOTE = { timeout: 300_000 };
const WHOLE_CLONE = { timeout: 600_000 };
/** The latest commits are enough to start with; pulling fetches the others. */
const DEPTH = ['--depth', '50'];
const DEFAULT_REF = 'main';

type Prepare = WorkerRequests['worker:prepare-repo'];
type Finalize = WorkerRequests['worker:finalize-git'];

/** A folder for a new agent: empty, or a checkout on a branch of its own. */
export async function prepareRepo(roots: WorkRoots, request: Prepare['payload']): Promise<Prepare['result']> {
  const { repoUrl, token } = request;
  const dir = request.dir.trim();
  if (isAbsolute(dir) || dir.split(/[/\\]/).some((part) => part === '' || part === '.' || part === '..')) {
    throw new Error('Invalid workspace folder');
  }
  const path = roots.allowed(join(roots.workRoot, dir));
  if (!path) throw new Error("The work folder is outside this machine's allowed folders");
  await inTurn(path, token, async () => {
    if (repoUrl) await prepareCheckout(path, { ...request, repoUrl });
    else await prepareEmpty(path);
  });
  return { path };
}

async function prepareEmpty(path: string): Promise<void> {
  await mkdir(path, { recursive: true });
  if (!existsSync(join(path, '.git'))) await gitChecked(path, ['init', '-q'], LOCAL);
}

async function prepareCheckout(path: string, request: Prepare['payload'] & { repoUrl: string }): Promise<void> {
  const url = assertRepoUrl(request.repoUrl);
  const ref = request.ref?.trim() ? assertGitRef(request.ref) : null;
  const branch = request.branch?.trim() ? assertGitRef(request.branch) : null;
  const identity = githubIdentityFromToken(request.token);
  await withGithubToken(request.token, async (signIn) => {
    if (existsSync(join(path, '.git'))) await refresh(path, url, ref, signIn);
    else await clone(path, url, ref, signIn);
  });
  await saveIdentity(path, await identity);
  if (branch) await startBranch(path, branch, ref ?? DEFAULT_REF);
}

async function clone(path: string, url: string, ref: string | null, signIn: string[]): Promise<void> {
  const parent = dirname(path);
  await mkdir(parent, { recursive: true });
  // Where nobody named a branch and there is no "main", the repository's own first one is the start.
  for (const start of ref ? [['--branch', ref]] : [['--branch', DEFAULT_REF], []]) {
    const quick = await gitChecked(parent, [...signIn, 'clone', ...DEPTH, ...start, '--', url, path], REMOTE).then(
      () => true,
      () => false,
    );
    if (quick) return followAllBranches(path);
  }

  // A commit can't be cloned by its id, nor a branch of an empty repository by its name.
  await gitChecked(parent, [...signIn, 'clone', '-q', '--', url, path], WHOLE_CLONE);
  const canSwitch = await commitAt(path, ref ? 'HEAD' : `refs/remotes/origin/${DEFAULT_REF}`);
  if (canSwitch) await gitChecked(path, ['checkout', ref ?? DEFAULT_REF, '--'], LOCAL);
}

/** Brings the start of a folder that is a repository already up to date. */
async function refresh(path: string, url: string, ref: string | null, signIn: string[]): Promise<void> {
  const known = await originUrl(path);
  await gitChecked(path, ['remote', known ? 'set-url' : 'add', 'origin', url], LOCAL);
  await followAllBranches(path);
  // With a depth, git would forget the older commits of a repository that has them.
  const depth = (await commitAt(path, 'HEAD')) ? [] : DEPTH;
  const fetch = (from: string) => gitChecked(path, [...signIn, 'fetch', ...depth, 'origin', from], REMOTE);
  // As in a clone: there may be no "main".
  await (ref ? fetch(ref) : fetch(DEFAULT_REF).catch(() => fetch('HEAD')));
}

/** A clone with a depth knows one branch only; pulling and switching need the others. */
async function followAllBranches(path: string): Promise<void> {
  const all = '+refs/heads/*:refs/remotes/origin/*';
  await gitChecked(path, ['config', '--replace-all', 'remote.origin.fetch', all], LOCAL);
}

/** Checks out the agent's branch. One that is there already keeps its commits. */
async function startBranch(path: string, branch: string, ref: string): Promise<void> {
  const start = (await commitAt(path, `refs/remotes/origin/${ref}`)) ? `refs/remotes/origin/${ref}` : null;
  if (await commitAt(path, `refs/heads/${branch}`)) {
    await gitChecked(path, ['checkout', branch, '--'], LOCAL);
    if (start) await gitChecked(path, ['merge', '--ff-only', start], LOCAL).catch(() => {});
    return;
  }
  // A tag or a commit that was fetched into an older checkout has no name there.
  const from = start ?? ((await commitAt(path, 'FETCH_HEAD')) || (await commitAt(path, ref)));
  const create = ['checkout', '-b', branch];
  if (from) await gitChecked(path, [...create, from, '--'], LOCAL).catch(() => gitChecked(path, create, LOCAL));
  else await gitChecked(path, create, LOCAL);
}

/** Commits everything in the folder and pushes it to the branch. */
export async function finalizeGit(roots: WorkRoots, request: Finalize['payload']): Promise<Finalize['result']> {
  const { token, message } = request;
  const folder = roots.allowed(request.repoPath);
  if (!folder) throw new Error(OUTSIDE_ROOTS);
  await assertFolder(folder);
  const branch = assertGitRef(request.branch);
  const pushed = await inTurn(folder, token, async () => {
    await gitChecked(folder, ['add', '-A', '--', '.'], LOCAL);
    const { changes, hasCommits } = await readGitStatus(folder);
    if (changes.length > 0) {
      const identity = await githubIdentityFromToken(token);
      await saveIdentity(folder, identity);
      const author = identity ?? (await resolveCommitIdentity(folder).catch(() => FALLBACK_IDENTITY));
      await commitStaged(folder, message?.trim() || 'Changes from Nuvra agent', author);
    } else {
      const ahead = await gitSoFar(folder, ['rev-list', '--count', `refs/remotes/origin/${branch}..HEAD`, '--']);
      if (!hasCommits || ahead.trim() === '0') return false;
    }
    await forgetRemoteToken(folder);
    await withGithubToken(token, (signIn) =>
      gitChecked(folder, [...signIn, 'push', '-u', 'origin', `HEAD:refs/heads/${branch}`], REMOTE),
    );
    return true;
  });
  return { pushed, branch };
}

/** The last request of each folder that has one under way. */
const turns = new Map<string, Promise<unknown>>();

/** A server that was restarted asks again while its first request still runs here, and git takes one at a time. */
async function inTurn<T>(folder: string, token: string | undefined, work: () => Promise<T>): Promise<T> {
  const start = () => thenSaveToken(folder, token, work);
  const turn = turns.get(folder)?.then(start, start) ?? start();
  turns.set(folder, turn);
  try {
    return await turn;
  } finally {
    if (turns.get(folder) === turn) turns.delete(folder);
  }
}

/** Runs the work with a token and keeps the token for later git commands in the folder, whatever came of the work. */
async function thenSaveToken<T>(folder: string, token: string | undefined, work: () => Promise<T>): Promise<T> {
  let result: T;
  try {
    result = await work();
  } catch (error) {
    await saveToken(folder, token).catch(() => {});
    throw new Error(maskCredentials((error as Error).message, token));
  }
  await saveToken(folder, token);
  return result;
}

async function saveToken(folder: string, token: string | undefined): Promise<void> {
  if (!token?.trim() || !existsSync(join(folder, '.git'))) return;
  await rememberGithubToken(token);
  const helper = credentialHelper(gitCredentialsPath());
  await gitChecked(folder, ['config', '--local', '--replace-all', 'credential.helper', helper], LOCAL);
  await forgetRemoteToken(folder);
}

/** Addresses with a token in them were common once; the token has no place in the repository's settings. */
async function forgetRemoteToken(folder: string): Promise<void> {
  const url = await originUrl(folder);
  const plain = url.replace(/x-access-token:[^@]*@/, '');
  if (plain !== url) await gitChecked(folder, ['remote', 'set-url', 'origin', plain], LOCAL).catch(() => {});
}

async function saveIdentity(folder: string, identity: CommitIdentity | null): Promise<void> {
  if (!identity) return;
  await gitChecked(folder, ['config', 'user.name', identity.name], LOCAL);
  await gitChecked(folder, ['config', 'user.email', identity.email], LOCAL);
}

/** The address as it is written down, before git replaces parts of it. */
async function originUrl(folder: string): Promise<string> {
  return (await gitIfAny(folder, ['config', '--get', 'remote.origin.url'])).trim();
}

/** The id of the commit that a name stands for, or nothing. */
async function commitAt(folder: string, name: string): Promise<string> {
  return (await gitIfAny(folder, ['rev-parse', '-q', '--verify', `${name}^{commit}`])).trim();
}
