import { existsSync } from 'node:fs';
import { resolve } from 'node:path';
import { gitIfAny, literal, queryGit } from './git';
import { conflictPaths, type GitFileChange, readRepositoryChanges } from './git-status';

/** Whether a rebase is stopped in this repository. */
export async function rebaseInProgress(folder: string): Promise<boolean> {
  const paths = await queryGit(folder, ['rev-parse', '--git-path', 'rebase-merge', '--git-path', 'rebase-apply']);
  return paths
    .split('\n')
    .filter(Boolean)
    .some((path) => existsSync(resolve(folder, path)));
}

/** Whether a merge waits for its commit. */
export const mergeInProgress = async (folder: string): Promise<boolean> =>
  (await gitIfAny(folder, ['rev-parse', '-q', '--verify', 'MERGE_HEAD'])) !== '';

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
  return changes.find(isEdited)?.path;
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
