import { existsSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { commitAt, contains, countCommits } from './commits';
import { ALL_NAMES, excluded, gitChecked, gitIfAny, literal, queryGit, TO_ITS_END } from './git';
import { readNewFiles } from './git-status';

// Of a repository within another one git stores a pointer. What that points to has to be somewhere else.

interface InnerRepository {
  /** Counted from the outer repository's top. */
  path: string;
  isSubmodule: boolean;
}

/** The repositories within this one with work that a push of this one would leave behind. */
export async function findInnerWork(top: string): Promise<InnerRepository[]> {
  const found: InnerRepository[] = [];
  for (const path of (await readNewFiles(top)).repositories.map((name) => name.slice(0, -1))) {
    if (!(await isSpareWorktree(top, join(top, path)))) found.push({ path, isSubmodule: false });
  }
  const submodules = await readSubmodulePaths(top);
  for (const { path, sha } of await readPointers(top)) {
    const inner = join(top, path);
    if (!existsSync(join(inner, '.git'))) continue;
    const isSubmodule = submodules.has(path);
    const isNew = await isNewPointer(top, path);
    if ((isNew && !isSubmodule) || (await hasOwnWork(inner, isNew ? null : sha))) found.push({ path, isSubmodule });
  }
  return found;
}

export async function assertNoInnerWork(top: string): Promise<void> {
  const found = await findInnerWork(top);
  if (found.length === 0) return;
  const names = found.map(
    ({ path, isSubmodule }) =>
      `“${path}” (${isSubmodule ? 'a submodule with work that was never pushed from there' : 'a repository of its own'})`,
  );
  throw new Error(`Nothing was pushed: GitHub would only get a pointer to ${names.join(' and ')}.`);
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
  const entries = (await queryGit(top, ['ls-files', '-s', '-z'], ALL_NAMES)).split('\0');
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
    queryGit(top, ['rev-list', '-n', '1', 'HEAD', '--not', '--remotes', '--', literal(path)]),
  ]);
  return (staged + commits).trim() !== '';
}

/** `known` is a commit that the other side has anyway, though a shallow submodule has no branch to tell that by. */
async function hasOwnWork(inner: string, known: string | null): Promise<boolean> {
  const changes = await queryGit(inner, ['status', '--porcelain', '--ignore-submodules=dirty'], ALL_NAMES);
  if (changes.trim()) return true;
  const pushed = ['--not', '--remotes', '--tags', ...(known && (await commitAt(inner, known)) ? [known] : [])];
  const countOwn = () => countCommits(inner, '--branches', 'HEAD', ...pushed);
  if (!(await commitAt(inner, 'HEAD')) || (await countOwn()) === 0) return (await findInnerWork(inner)).length > 0;
  // It may have been pushed from elsewhere.
  await gitChecked(inner, ['fetch', '-q', '--all'], { timeout: 300_000 }).catch(() => {});
  return (await countOwn()) > 0 || (await findInnerWork(inner)).length > 0;
}

/** A linked worktree whose work the outer one's branch has already. */
async function isSpareWorktree(top: string, inner: string): Promise<boolean> {
  const common = async (folder: string) =>
    resolve(folder, (await queryGit(folder, ['rev-parse', '--git-common-dir'])).replace(/\n$/, ''));
  if ((await common(top)) !== (await common(inner))) return false;
  const changes = await queryGit(inner, ['status', '--porcelain'], ALL_NAMES);
  return !changes.trim() && (await contains(top, 'HEAD', await commitAt(inner, 'HEAD')));
}
