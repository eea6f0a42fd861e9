import { existsSync } from 'node:fs';
import { mkdir, rm } from 'node:fs/promises';
import { join, relative } from 'node:path';
import type { WorkerGitAction, WorkerRequests } from '../../../common/worker';
import { rememberGithubToken } from '../git-credentials';
import { realPath, resolveInside } from '../work-roots';
import { identityOptions, resolveCommitIdentity } from './commit-identity';
import { commitStaged } from './commit-staged';
import { assertFolder, git, gitChecked, literal, maskCredentials } from './git';
import {
  assertCommitMessage,
  assertGitBranchName,
  assertGitChangePath,
  assertGitPaths,
  assertGitSha,
} from './git-input';
import { conflictPaths, MAX_GIT_DIFF_CHARS, PATCH, rebaseInProgress } from './git-snapshot';
import { type GitStatus, readGitStatus, readPrefix, readRepositoryChanges } from './git-status';

const REMOTE = { timeout: 180_000 };
/** The whole history comes over once, like a clone. */
const WHOLE_HISTORY = { timeout: 600_000 };
const MAX_ERROR = 800;

type Action = WorkerRequests['worker:workspace-git-action'];

/** What a person does in the git panel. A failure leaves the repository as git left it: the next snapshot shows it. */
export async function runWorkspaceGitAction(request: Action['payload']): Promise<Action['result']> {
  const { repoPath, token } = request;
  try {
    await rememberGithubToken(token);
    await assertFolder(repoPath);
    if (request.action === 'show') return { ok: true, diff: await showCommit(repoPath, request.sha ?? '') };
    await act(repoPath, request);
    return { ok: true };
  } catch (error) {
    throw new Error(maskCredentials((error as Error).message, token).slice(0, MAX_ERROR));
  }
}

async function act(folder: string, request: Exclude<WorkerGitAction, { action: 'show' }>): Promise<void> {
  try {
    switch (request.action) {
      case 'commit':
        return await commit(folder, request.message ?? '', request.mode);
      case 'push':
        return await push(folder);
      case 'checkout':
        return await checkout(folder, request.branch ?? '');
      case 'create':
        return await createBranch(folder, request.branch ?? '');
      case 'discard':
        return await discard(folder, request.path ?? '');
      case 'fetch':
        return await fetchRemote(folder);
      case 'pull':
        return await pull(folder);
      case 'stage':
        return await stage(folder, request.paths);
      case 'unstage':
        return await unstage(folder, request.paths);
      case 'stash':
        return await (request.op === 'pop' ? popStash(folder) : pushStash(folder));
      case 'sync':
        return await sync(folder, request.branch ?? '');
      case 'abort':
        return await abort(folder);
      case 'continue':
        return await continueRebase(folder);
      default:
        throw new Error('Unknown git action');
    }
  } finally {
    // git removes a folder with its last file; the agent's own has to stay.
    await mkdir(folder, { recursive: true });
  }
}

/** Adding a file tells git that its conflict is resolved, whatever still stands in it. */
async function assertResolved(folder: string): Promise<void> {
  const paths = conflictPaths((await readGitStatus(folder)).changes);
  if (paths.length === 0) return;
  const marked = await git(folder, ['grep', '-lz', '-e', '^<<<<<<< ', '--', ...paths.map(literal)]);
  if (marked) throw new Error(`Resolve the conflicts in ${marked.split('\0')[0]} before committing`);
}

async function commit(folder: string, text: string, mode: 'all' | 'staged'): Promise<void> {
  const message = assertCommitMessage(text);
  const identity = await resolveCommitIdentity(folder);
  if (mode !== 'staged') {
    await assertResolved(folder);
    await gitChecked(folder, ['add', '-A', '--', '.']);
  }
  const { changes } = await readGitStatus(folder);
  if (mode === 'staged' && !changes.some(({ staged }) => staged)) {
    throw new Error('Nothing staged. Stage files or commit everything.');
  }
  if (changes.length === 0) throw new Error('Nothing to commit');
  await commitStaged(folder, message, identity);
}

/** The branch that is checked out, or nothing. */
async function currentBranch(folder: string): Promise<string> {
  return (await git(folder, ['symbolic-ref', '--short', '-q', 'HEAD'])).trim();
}

async function refExists(folder: string, ref: string): Promise<boolean> {
  return (await git(folder, ['rev-parse', '-q', '--verify', ref])).trim() !== '';
}

async function push(folder: string): Promise<void> {
  if (!(await currentBranch(folder))) throw new Error('Checkout a branch before pushing');
  if (!(await refExists(folder, 'HEAD'))) throw new Error('Commit something before pushing');
  // Only for the numbers that the panel shows afterwards.
  await fetchRemote(folder).catch(() => {});
  await gitChecked(folder, ['push', '-u', 'origin', 'HEAD'], REMOTE);
}

async function checkout(folder: string, wanted: string): Promise<void> {
  const branch = assertGitBranchName(wanted);
  const onOrigin = `refs/remotes/origin/${branch}`;
  const [local, origin, other, changes] = await Promise.all([
    refExists(folder, `refs/heads/${branch}`),
    refExists(folder, onOrigin),
    refExists(folder, `refs/remotes/${branch}`),
    readRepositoryChanges(folder),
  ]);
  if (!local && !origin && !other) throw new Error('That branch is not in this repository');
  if (changes.length > 0) throw new Error('Commit or discard changes before switching branches');
  const target = local || !origin ? [branch] : ['-b', branch, '--track', onOrigin];
  await gitChecked(folder, ['checkout', ...target, '--']);
}

async function createBranch(folder: string, wanted: string): Promise<void> {
  const branch = assertGitBranchName(wanted);
  if ((await currentBranch(folder)) === branch) return;
  for (const place of ['heads', 'remotes/origin']) {
    if (await refExists(folder, `refs/${place}/${branch}`)) throw new Error('That branch already exists');
  }
  await gitChecked(folder, ['checkout', '-b', branch]);
}

async function discard(folder: string, wanted: string): Promise<void> {
  const asked = assertGitChangePath(wanted);
  const status = await readGitStatus(folder);
  if (!asked) return discardEverything(folder, status);
  const target = resolveInside(folder, asked, { forDelete: true });
  if (!target && !resolveInside(folder, asked)) throw new Error('Path is outside the repo');
  const path = target && relative(realPath(folder), target).replaceAll('\\', '/');
  if (!path || path.toLowerCase().split('/').includes('.git')) throw new Error('Invalid path');

  if (status.hasCommits && (await isTracked(folder, path))) {
    const change = status.changes.find((other) => other.path === path);
    return restore(folder, change?.oldPath ? [path, change.oldPath] : [path], change?.submodule ? [path] : []);
  }
  if (!status.hasCommits)
    await gitChecked(folder, ['rm', '-r', '-q', '-f', '--cached', '--ignore-unmatch', '--', literal(path)]);
  const isNew = (await git(folder, ['ls-files', '-z', '-o', '--directory', '--', literal(path)])) !== '';
  if (isNew) await rm(target, { recursive: true, force: true });
  else if (existsSync(target)) throw new Error('That path belongs to another repository inside this folder');
}

async function discardEverything(folder: string, { hasCommits, changes }: GitStatus): Promise<void> {
  const submodules = changes.filter(({ submodule }) => submodule).map(({ path }) => path);
  const below = (await readPrefix(folder)) !== '';
  if (!hasCommits) await gitChecked(folder, ['rm', '-r', '-q', '-f', '--cached', '--ignore-unmatch', '--', '.']);
  // At the top this ends a merge too.
  else if (!below) await gitChecked(folder, ['reset', '--hard', 'HEAD']);
  const kept = below && (await isTracked(folder, '.')) ? ['.'] : submodules;
  if (hasCommits && kept.length > 0) await restore(folder, kept, submodules);
  await gitChecked(folder, ['clean', '-fd', '--', '.']);
}

/** Whether git knows the path, in the last commit or for the next one. */
async function isTracked(folder: string, path: string): Promise<boolean> {
  const lists = [
    ['ls-files', '-z', '--', literal(path)],
    ['ls-tree', '-z', 'HEAD', '--', literal(path)],
  ];
  return (await Promise.all(lists.map((args) => git(folder, args)))).some(Boolean);
}

/** Puts files back as the last commit has them, submodules with their content. */
async function restore(folder: string, paths: string[], submodules: string[]): Promise<void> {
  const options = ['--source=HEAD', '--staged', '--worktree', '--recurse-submodules'];
  await gitChecked(folder, ['restore', ...options, '--', ...paths.map(literal)]);
  for (const submodule of submodules.map((path) => join(folder, path))) {
    if (existsSync(join(submodule, '.git'))) await gitChecked(submodule, ['clean', '-fd']);
  }
}

async function fetchRemote(folder: string): Promise<void> {
  await gitChecked(folder, ['fetch', 'origin'], REMOTE);
}

/** Fetches what a rebase needs: a repository that was cloned with its latest commits only gets the others first. */
async function fetchHistory(folder: string, refspecs: string[] = []): Promise<void> {
  const shallow = (await git(folder, ['rev-parse', '--is-shallow-repository'])).trim() === 'true';
  if (shallow) await gitChecked(folder, ['fetch', '--unshallow', 'origin', ...refspecs], WHOLE_HISTORY);
  else await gitChecked(folder, ['fetch', 'origin', ...refspecs], REMOTE);
}

async function assertCanRebase(folder: string): Promise<void> {
  if (await rebaseInProgress(folder)) throw new Error('Finish or abort the rebase before updating.');
  const changes = await readRepositoryChanges(folder);
  if (changes.length > 0) throw new Error('Commit or stash changes before updating.');
}

async function rebase(folder: string, target: string): Promise<void> {
  const identity = await resolveCommitIdentity(folder).catch(() => null);
  await gitChecked(folder, [...identityOptions(identity), 'rebase', target], REMOTE);
}

async function pull(folder: string): Promise<void> {
  await assertCanRebase(folder);
  const branch = await currentBranch(folder);
  if (!branch) throw new Error('Checkout a branch before pulling');
  await fetchHistory(folder);
  const hasUpstream = await refExists(folder, '@{upstream}');
  await rebase(folder, hasUpstream ? '@{upstream}' : `refs/remotes/origin/${branch}`);
}

/** Brings the branch up to date with the one that the team integrates into. */
async function sync(folder: string, wanted: string): Promise<void> {
  await assertCanRebase(folder);
  const branch = assertGitBranchName(wanted);
  if ((await currentBranch(folder)) === branch) throw new Error('This checkout is already on the integration branch');
  const ref = `refs/remotes/origin/${branch}`;
  try {
    await fetchHistory(folder, [`+refs/heads/${branch}:${ref}`]);
  } catch (error) {
    if (!/couldn't find remote ref/i.test((error as Error).message)) throw error;
    throw new Error(`origin/${branch} was not found`);
  }
  await rebase(folder, ref);
}

async function stage(folder: string, wanted: unknown): Promise<void> {
  await gitChecked(folder, ['add', '--', ...assertGitPaths(wanted).map(literal)]);
}

async function unstage(folder: string, wanted: unknown): Promise<void> {
  const paths = assertGitPaths(wanted);
  const { hasCommits, changes } = await readGitStatus(folder);
  const oldPaths = changes.flatMap(({ path, oldPath }) => (oldPath && paths.includes(path) ? [oldPath] : []));
  const command = hasCommits ? ['restore', '--staged'] : ['rm', '-r', '-q', '-f', '--cached'];
  await gitChecked(folder, [...command, '--', ...[...paths, ...oldPaths].map(literal)]);
}

async function pushStash(folder: string): Promise<void> {
  const { changes } = await readGitStatus(folder);
  // A stash takes no submodules: alone they would be stashed in words only.
  if (changes.every(({ submodule }) => submodule)) throw new Error('Nothing to stash');
  const below = (await readPrefix(folder)) ? ['--', '.'] : [];
  await gitChecked(folder, ['stash', 'push', '-u', '-m', 'Nuvra git panel', ...below]);
}

async function popStash(folder: string): Promise<void> {
  if (!(await refExists(folder, 'refs/stash'))) throw new Error('Nothing stashed');
  await gitChecked(folder, ['stash', 'pop']);
}

async function abort(folder: string): Promise<void> {
  if (await rebaseInProgress(folder)) await gitChecked(folder, ['rebase', '--abort']);
  else if (await refExists(folder, 'MERGE_HEAD')) await gitChecked(folder, ['merge', '--abort']);
  else throw new Error('No rebase or merge in progress');
}

async function continueRebase(folder: string): Promise<void> {
  if (!(await rebaseInProgress(folder))) throw new Error('No rebase in progress');
  if (conflictPaths(await readRepositoryChanges(folder)).length > 0) {
    throw new Error('Resolve and stage conflicted files before continuing');
  }
  const identity = await resolveCommitIdentity(folder).catch(() => null);
  await gitChecked(folder, [...identityOptions(identity), 'rebase', '--continue']);
}

async function showCommit(folder: string, wanted: string): Promise<string> {
  const sha = assertGitSha(wanted);
  if (!(await refExists(folder, `${sha}^{commit}`))) throw new Error('Invalid commit');
  const text = await git(folder, ['show', '--format=fuller', '--stat', '-p', '--no-show-signature', ...PATCH, sha]);
  return text.slice(0, MAX_GIT_DIFF_CHARS);
}
