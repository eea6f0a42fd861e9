import { existsSync } from 'node:fs';
import { resolve } from 'node:path';
import { refExists } from './commits';
import { gitIfAny, listGit, literal } from './git';
import { conflictPaths, type GitFileChange, readRepositoryChanges } from './git-status';

/** Whether a rebase is stopped in this repository. */
export async function rebaseInProgress(folder: string): Promise<boolean> {
  const paths = await listGit(folder, ['rev-parse', '--git-path', 'rebase-merge', '--git-path', 'rebase-apply']);
  return paths.some((path) => existsSync(resolve(folder, path)));
}

/** Whether a merge waits for its commit. */
export const mergeInProgress = (folder: string) => refExists(folder, 'MERGE_HEAD');

/** Switching now would end either half way and forget what it was about. */
export async function assertNothingInProgress(folder: string, before: string): Promise<void> {
  if (await rebaseInProgress(folder)) throw new Error(`Finish or abort the rebase before ${before}.`);
  if (await mergeInProgress(folder)) throw new Error(`Finish or abort the merge before ${before}.`);
}

/** A file that was edited since the rebase stopped, beside those in conflict. Aborting takes it back too. */
export async function editedSinceStop(folder: string): Promise<string | undefined> {
  const changes = await readRepositoryChanges(folder);
  const inConflict = new Set(conflictPaths(changes));
  const isEdited = ({ status, staged, path, submodule }: GitFileChange) =>
    status !== '??' && !submodule && !inConflict.has(path) && (!staged || status.length > 1);
  return changes.find(isEdited)?.path ?? (await stagedSinceStop(folder))[0];
}

const changedFiles = async (folder: string, ...range: string[]) => {
  const options = ['--name-only', '--no-renames', '--no-relative', '-z'];
  return listGit(folder, ['diff', ...options, ...range, '--']);
};

/** What git had put together when a merge or a rebase stopped. Older versions keep no record of it. */
const hasAutoMerge = (folder: string) => refExists(folder, 'AUTO_MERGE');

/** The files that a stopped merge or rebase has changed, named from the repository's top. */
export async function broughtByStop(folder: string): Promise<Set<string>> {
  const isStopped = (await mergeInProgress(folder)) || (await rebaseInProgress(folder));
  if (!isStopped || !(await hasAutoMerge(folder))) return new Set();
  // Of a picture in conflict, or a file that one side has deleted, git leaves one side, which looks untouched.
  return new Set([...(await changedFiles(folder, 'HEAD', 'AUTO_MERGE')), ...(await conflictsOfStop(folder))]);
}

/** The files in which it stopped, also those that are resolved by now. */
async function conflictsOfStop(folder: string): Promise<string[]> {
  const entries = await listGit(folder, ['ls-files', '-u', '-z', '--resolve-undo', '--full-name', '--', ':/']);
  return entries.map((entry) => entry.slice(entry.indexOf('\t') + 1));
}

/**
 * The files beside those in conflict that a person has edited and staged since a merge or a rebase stopped, named from
 * the repository's top. Aborting takes everything that is staged for its own.
 */
export async function stagedSinceStop(folder: string): Promise<string[]> {
  if (!(await hasAutoMerge(folder))) return [];
  const inConflict = new Set(await conflictsOfStop(folder));
  return (await changedFiles(folder, '--cached', 'AUTO_MERGE')).filter((path) => !inConflict.has(path));
}

/** The files in conflict in which git's marks still stand. Staging one calls its conflict resolved all the same. */
export async function unresolvedPaths(folder: string, changes: GitFileChange[]): Promise<string[]> {
  const paths = conflictPaths(changes);
  if (paths.length === 0) return [];
  const scope = paths.length > 500 ? ['.'] : paths.map(literal);
  const marked = await gitIfAny(folder, [
    '-c',
    'grep.fullName=false',
    'grep',
    '-lzG',
    '-e',
    '^<<<<<<< ',
    '--',
    ...scope,
  ]);
  const names = new Set(marked.split('\0'));
  return paths.filter((path) => names.has(path));
}

/**
 * The files in conflict in which git can set no marks, since they are binary or one side has deleted them. It leaves
 * what one side has: as long as that stands there unchanged, nobody has chosen it.
 */
export async function unchosenPaths(folder: string, changes: GitFileChange[]): Promise<string[]> {
  const unchanged = async (side: string, codes: string[]) => {
    const paths = changes.filter(({ status }) => codes.includes(status)).map(({ path }) => path);
    if (paths.length === 0) return [];
    const scope = paths.length > 500 ? ['.'] : paths.map(literal);
    const args = ['diff', side, '--name-status', '--no-renames', '--relative', '-z', '--', ...scope];
    const fields = await listGit(folder, args);
    // Each of them is listed as "U", and once more where it differs from that side.
    const edited = new Set(fields.filter((_, at) => at % 2 === 1 && fields[at - 1] !== 'U'));
    return paths.filter((path) => !edited.has(path));
  };
  const [ours, theirs] = await Promise.all([unchanged('--ours', ['UU', 'AA', 'UD']), unchanged('--theirs', ['DU'])]);
  return [...ours, ...theirs];
}
