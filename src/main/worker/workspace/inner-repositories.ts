import { existsSync } from 'node:fs';
import { join, relative, resolve } from 'node:path';
import { realPath } from '../work-roots';
import { needsRun } from './coded-error';
import { commitAt, countCommits, FROM_GITHUB } from './commits';
import { excluded, gitChecked, gitIfAny, listGit, literal, queryGit, TO_ITS_END } from './git';
import { readNewFiles } from './git-status';
import { readWorktrees } from './worktrees';

// Of a repository within another one git stores a pointer. What that points to has to be somewhere else.

interface InnerRepository {
  /** Counted from the outer repository's top. */
  path: string;
  kind: 'repository' | 'submodule' | 'worktree';
  /** Of a submodule that only has new files, such as a build leaves behind: what they are called. */
  newFiles: string[];
}

/** The repositories within this one with work that a push of this one would leave behind. */
export async function findInnerWork(top: string): Promise<InnerRepository[]> {
  const found: InnerRepository[] = [];
  for (const path of (await readNewFiles(top)).repositories.map((name) => name.slice(0, -1))) {
    const inner = join(top, path);
    const isWorktree = (await commonFolder(top)) === (await commonFolder(inner));
    if (isWorktree && !(await hasWorktreeWork(top, inner))) continue;
    found.push({ path, kind: isWorktree ? 'worktree' : 'repository', newFiles: [] });
  }
  const submodules = await readSubmodulePaths(top);
  for (const { path, sha } of await readPointers(top)) {
    const inner = join(top, path);
    if (!existsSync(join(inner, '.git'))) continue;
    const kind = submodules.has(path) ? 'submodule' : 'repository';
    const isNew = await isNewPointer(top, path);
    if ((isNew && kind === 'repository') || (await hasOwnWork(inner, isNew ? null : sha))) {
      found.push({ path, kind, newFiles: [] });
    } else {
      const { files } = await readNewFiles(inner);
      if (files.length > 0) found.push({ path, kind, newFiles: files });
    }
  }
  return found;
}

const KINDS = {
  repository: 'a repository of its own',
  submodule: 'a submodule with work that was never pushed from there',
  worktree: 'a worktree with work of its own',
};

/**
 * Fails with the names of what a push would leave behind. New files in a submodule don't hold it up: the answer names
 * them, in a sentence. `isOwnClone` says that nobody but the agent has made worktrees.
 */
export async function assertNoInnerWork(top: string, isOwnClone: boolean): Promise<string | undefined> {
  const found = await findInnerWork(top);
  const missing = found.filter(({ newFiles }) => newFiles.length === 0);
  const { here, others } = await readWorktrees(top);
  for (const worktree of isOwnClone ? others : []) {
    const path = relative(here, worktree.path);
    if (!existsSync(worktree.path) || missing.some((inner) => inner.path === path)) continue;
    if (await hasWorktreeWork(top, worktree.path)) missing.push({ path, kind: 'worktree', newFiles: [] });
  }
  if (missing.length > 0) {
    const names = missing.map(({ path, kind }) => `“${path}” (${KINDS[kind]})`).join(' and ');
    const isPointer = missing.some(({ kind }) => kind !== 'worktree');
    throw needsRun(
      isPointer ? `GitHub would only get a pointer to ${names}.` : `the agent’s branch lacks what is in ${names}.`,
    );
  }
  const named = found.map(({ path, newFiles: [first, ...others] }) => {
    const more = others.length > 0 ? ` and ${others.length} more` : '';
    return `“${path}/${first}”${more}`;
  });
  return named.length > 0 ? `New files in a submodule weren’t pushed: ${named.join(', ')}.` : undefined;
}

/**
 * Forgets the pointers to repositories that have become plain files since the agent committed them: git would go on
 * with the pointer and see none of the files.
 */
export async function dropOldPointers(top: string): Promise<void> {
  const submodules = await readSubmodulePaths(top);
  for (const { path } of await readPointers(top)) {
    if (submodules.has(path) || existsSync(join(top, path, '.git')) || !(await isNewPointer(top, path))) continue;
    await gitChecked(top, ['rm', '-q', '--cached', '--', literal(path)]);
  }
}

/** Stages all that changed here, and no other repository. */
export async function stageEverything(folder: string): Promise<void> {
  const { repositories } = await readNewFiles(folder);
  await gitChecked(folder, ['add', '-A', '--', '.', ...repositories.map(excluded)], TO_ITS_END);
}

async function readPointers(top: string): Promise<{ path: string; sha: string }[]> {
  const entries = await listGit(top, ['ls-files', '-s', '-z']);
  return entries.flatMap((entry) => {
    const [, sha, path] = /^160000 (\w+) \d\t(.+)$/s.exec(entry) ?? [];
    return sha && path ? [{ sha, path }] : [];
  });
}

async function readSubmodulePaths(top: string): Promise<Set<string>> {
  if (!existsSync(join(top, '.gitmodules'))) return new Set();
  const args = ['config', '-z', '--file', '.gitmodules', '--get-regexp', '^submodule\\..*\\.path$'];
  const entries = (await gitIfAny(top, args)).split('\0').filter(Boolean);
  return new Set(entries.map((entry) => entry.slice(entry.indexOf('\n') + 1).replace(/\/$/, '')));
}

/** Whether this folder's own work has set the pointer. */
async function isNewPointer(top: string, path: string): Promise<boolean> {
  if (!(await commitAt(top, 'HEAD'))) return true;
  const [staged, commits] = await Promise.all([
    queryGit(top, ['diff', '--cached', '--name-only', '--ignore-submodules=none', 'HEAD', '--', literal(path)]),
    queryGit(top, ['rev-list', '-n', '1', 'HEAD', '--not', FROM_GITHUB, '--', literal(path)]),
  ]);
  return (staged + commits).trim() !== '';
}

/**
 * Whether a repository has changes or commits that it has nowhere else; new files don't count. `known` is a commit that
 * the other side has anyway, though a shallow submodule has no branch to tell that by.
 */
async function hasOwnWork(inner: string, known: string | null): Promise<boolean> {
  const status = ['status', '--porcelain', '--ignore-submodules=dirty', '--untracked-files=no'];
  if ((await listGit(inner, status)).length > 0) return true;
  const pushed = ['--not', '--remotes', '--tags', ...(known && (await commitAt(inner, known)) ? [known] : [])];
  const countOwn = () => countCommits(inner, '--branches', 'HEAD', ...pushed);
  const hasInnerWork = async () => (await findInnerWork(inner)).some(({ newFiles }) => newFiles.length === 0);
  if (!(await commitAt(inner, 'HEAD')) || (await countOwn()) === 0) return hasInnerWork();
  // It may have been pushed from elsewhere.
  await gitChecked(inner, ['fetch', '-q', '--all'], { timeout: 300_000 }).catch(() => {});
  return (await countOwn()) > 0 || hasInnerWork();
}

export const commonFolder = async (folder: string) =>
  realPath(resolve(folder, (await queryGit(folder, ['rev-parse', '--git-common-dir'])).replace(/\n$/, '')));

/** Whether a linked worktree has anything that neither GitHub nor the branch here has, be it as another commit. */
async function hasWorktreeWork(top: string, worktree: string): Promise<boolean> {
  if ((await listGit(worktree, ['status', '--porcelain', '--untracked-files=normal'])).length > 0) return true;
  const [here, there] = [await commitAt(top, 'HEAD'), await commitAt(worktree, 'HEAD')];
  if (!there) return false;
  const range = here ? ['--cherry-pick', '--right-only', '--no-merges', `${here}...${there}`] : [there];
  return (await countCommits(top, ...range, '--not', FROM_GITHUB)) > 0;
}
