import { existsSync } from 'node:fs';
import { join, relative, resolve, sep } from 'node:path';
import { realPath, resolveInside } from '../work-roots';
import { commitsOnNoBranch } from './branches';
import { ALL_NAMES, gitChecked, inPieces, literal, queryGit, TO_ITS_END } from './git';
import { assertGitChangePath } from './git-input';
import { assertNothingInProgress, broughtByStop, mergeInProgress, rebaseInProgress } from './git-progress';
import { conflictPaths, type GitFileChange, readGitStatus, readPrefix, withoutSlash } from './git-status';
import { findObstacle, isSameFile, kindOf } from './obstacles';

// A file that the last commit has comes back. What is new is deleted by `git clean`, which spares ignored files and
// other repositories. Where something else stands in a file's place, nothing happens at all.

/** Takes back the changes at one path, or all in the agent's folder where none is named. */
export async function discard(folder: string, wanted: string): Promise<void> {
  const asked = assertGitChangePath(wanted);
  const { changes } = await readGitStatus(folder);
  if (!asked) return discardAll(folder, changes);
  const path = pathInside(folder, asked, changes);
  const named = changes.filter((row) => row.path === (asked.endsWith('/') ? `${path}/` : path));
  const rows = named.length > 0 ? named : changes.filter((row) => row.path.startsWith(`${path}/`));
  if (named.some(isUntracked) && (await kindOf(folder, path)) === 'file') {
    // It was only taken out of git: that is taken back, and the panel shows what differs.
    await gitChecked(folder, ['restore', '--staged', '--', literal(path)]);
    return;
  }
  await assertNotBrought(folder, rows);
  const added = rows.filter(({ inHead }) => inHead === 'nothing');
  if (rows.length === 0 && (await kindOf(folder, path)) === 'nothing') return;
  if (rows.every(isNew)) await assertRemovable(folder, path);
  assertFree(await findObstacles(folder, rows));
  await assertSubmodulesKept(folder, rows);
  await restoreCommitted(folder, rows);
  const staged = added.filter((row) => !isNew(row));
  await inPieces(staged.map(literalPath), (paths) => gitChecked(folder, ['reset', '-q', '--', ...paths]));
  // Where a folder has taken a new file's place, what is in there is something else.
  const removable = rows.length === 0 ? [{ path }] : added.filter(({ status }) => status !== 'AD');
  await inPieces(removable.map(literalPath), (paths) =>
    gitChecked(folder, ['clean', '-fd', '--', ...paths], TO_ITS_END),
  );
}

async function discardAll(folder: string, changes: GitFileChange[]): Promise<void> {
  const isBelow = (await readPrefix(folder)) !== '';
  // Either would go on without what it brings. Only at the top this ends a merge too.
  if (isBelow || (await rebaseInProgress(folder))) await assertNothingInProgress(folder, 'discarding everything');
  const listed = new Set(changes.filter(isNew).map(({ path }) => path));
  assertFree((await findObstacles(folder, changes)).filter((path) => !listed.has(path)));
  if (changes.length > 0 && changes.every(isNew)) await assertRemovable(folder, '.');
  await assertSubmodulesKept(folder, changes);
  await gitChecked(folder, ['reset', '-q', ...(isBelow ? ['--', '.'] : [])], TO_ITS_END);
  await restoreCommitted(folder, changes);
  await gitChecked(folder, ['clean', '-fd', '--', '.'], TO_ITS_END);
}

/** What others have changed would be left out of the merge for good. Of a file in conflict the person may choose a side. */
async function assertNotBrought(folder: string, rows: GitFileChange[]): Promise<void> {
  const [brought, prefix] = [await broughtByStop(folder), await readPrefix(folder)];
  const inConflict = new Set(conflictPaths(rows));
  const row = rows.find(({ path }) => brought.has(prefix + path) && !inConflict.has(path));
  if (!row) return;
  const what = (await mergeInProgress(folder)) ? 'merge' : 'rebase';
  throw new Error(`“${row.path}” is part of the ${what}, which would go on without it. Edit it, or abort the ${what}.`);
}

const literalPath = ({ path }: { path: string }) => literal(path);
const isNew = ({ status }: GitFileChange) => status === '??';
/** The next commit no longer has the file. */
const isUntracked = ({ status, staged }: Pick<GitFileChange, 'status' | 'staged'>) => staged && status === 'D';

/**
 * The path as git names it, which follows no links: where a folder has become a link, its files are gone, and those
 * that the link leads to are others. Never the folder itself, nor git's own records.
 */
function pathInside(folder: string, asked: string, changes: GitFileChange[]): string {
  const named = relative(resolve(folder), resolve(folder, asked)).replaceAll(sep, '/');
  if (changes.some(({ path }) => withoutSlash(path) === named)) return named;
  const target = resolveInside(folder, asked, { forDelete: true });
  if (!target && !resolveInside(folder, asked)) throw new Error('Path is outside the repo');
  const path = target && relative(realPath(folder), target).replaceAll(sep, '/');
  if (!path || path.toLowerCase().split('/').includes('.git')) throw new Error('Invalid path');
  return named;
}

async function assertRemovable(folder: string, path: string): Promise<void> {
  const args = ['clean', '-nd', '--', path === '.' ? path : literal(path)];
  if (/^Would remove /m.test(await queryGit(folder, args, ALL_NAMES))) return;
  const where = path === '.' ? '' : ` in “${path}”`;
  throw new Error(`Nothing to discard${where}: ignored files and other repositories stay`);
}

function assertFree(obstacles: string[]): void {
  if (obstacles.length === 0) return;
  const [first, ...more] = obstacles;
  const names = more.length > 0 ? `“${first}” and ${more.length} more` : `“${first}”`;
  throw new Error(`Nothing was discarded: ${names} would be overwritten by what was there before. Move it away first.`);
}

/** What has taken the place of files that would come back. */
async function findObstacles(folder: string, rows: GitFileChange[]): Promise<string[]> {
  const found = rows.flatMap(({ path, oldPath, ...row }) => [
    row.inHead === 'file' && findObstacle(folder, path, { isOwnFile: !isUntracked(row) }),
    oldPath !== undefined && findObstacleOfRename(folder, oldPath, path),
  ]);
  return [...new Set((await Promise.all(found)).filter((path) => typeof path === 'string'))];
}

/** Where upper and lower case are the same, the renamed file itself stands at its old name. */
const findObstacleOfRename = async (folder: string, oldPath: string, path: string) =>
  findObstacle(folder, oldPath, { isOwnFile: await isSameFile(folder, oldPath, path) });

/** Moving a submodule back to its recorded commit must not lose others. */
async function assertSubmodulesKept(folder: string, rows: GitFileChange[]): Promise<void> {
  for (const { path } of submodulesOf(folder, rows)) {
    if ((await commitsOnNoBranch(join(folder, path))) === 0) continue;
    throw new Error(`Create a branch in “${path}” first: it has commits that are on none`);
  }
}

/** The submodules whose content is there. */
const submodulesOf = (folder: string, rows: GitFileChange[]) =>
  rows.filter(({ inHead, path }) => inHead === 'submodule' && existsSync(join(folder, path, '.git')));

/** Puts back what the last commit has, submodules with their content. */
async function restoreCommitted(folder: string, rows: GitFileChange[]): Promise<void> {
  const files = rows.filter(({ inHead }) => inHead === 'file');
  const renamed = rows.flatMap(({ oldPath }) => (oldPath === undefined ? [] : [{ path: oldPath }]));
  const submodules = rows.filter(({ inHead }) => inHead === 'submodule');
  const command = ['restore', '--source=HEAD', '--staged', '--worktree'];
  await inPieces([...files, ...renamed].map(literalPath), (paths) =>
    gitChecked(folder, [...command, '--', ...paths], TO_ITS_END),
  );
  await inPieces(submodules.map(literalPath), (paths) =>
    gitChecked(folder, [...command, '--recurse-submodules', '--', ...paths], TO_ITS_END),
  );
  for (const { path } of submodulesOf(folder, submodules)) {
    await gitChecked(join(folder, path), ['clean', '-fd'], TO_ITS_END);
  }
}
