import { randomUUID } from 'node:crypto';
import { copyFile, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { type CommitIdentity, identityOptions } from './commit-identity';
import { excluded, gitChecked, inPieces, literal, queryGit, WITH_HOOK } from './git';
import { mergeInProgress } from './git-progress';
import { conflictPaths, type GitFileChange, readNewFiles, readPrefix, readRepositoryChanges } from './git-status';

const commitCommand = (message: string, identity: CommitIdentity | null) => [
  ...identityOptions(identity),
  'commit',
  '-q',
  '-m',
  message,
];

/** Commits what is staged in the agent's folder. What others staged elsewhere in the repository stays theirs. */
export async function commitStaged(folder: string, message: string, identity: CommitIdentity | null): Promise<void> {
  const commit = commitCommand(message, identity);
  if (!(await stagedElsewhere(folder))) {
    await gitChecked(folder, commit, WITH_HOOK);
    return;
  }
  const index = join(tmpdir(), `nuvra-index-${randomUUID()}`);
  const env = { GIT_INDEX_FILE: index };
  try {
    await copyFile(resolve(folder, (await queryGit(folder, ['rev-parse', '--git-path', 'index'])).trim()), index);
    const elsewhere = [':/', ':(exclude).'];
    await gitChecked(folder, ['reset', '-q', '--', ...elsewhere], { env });
    await gitChecked(folder, commit, { ...WITH_HOOK, env });
  } finally {
    await rm(index, { force: true });
  }
}

async function stagedElsewhere(folder: string): Promise<boolean> {
  const prefix = await readPrefix(folder);
  // A merge is committed as a whole.
  if (!prefix || (await mergeInProgress(folder))) return false;
  return (await readRepositoryChanges(folder)).some(({ staged, path }) => staged && !path.startsWith(prefix));
}

/**
 * Commits all that changed in the agent's folder, new files too. git stages it for the commit alone: when a hook refuses
 * it, everything is selected as it was. Of a repository in there git would only store a pointer, so that is left out.
 */
export async function commitAll(
  folder: string,
  changes: GitFileChange[],
  message: string,
  identity: CommitIdentity | null,
): Promise<void> {
  const [{ files, repositories }, prefix, merging] = await Promise.all([
    readNewFiles(folder),
    readPrefix(folder),
    mergeInProgress(folder),
  ]);
  if (files.length === 0 && changes.every(({ status, submodule }) => status === '??' || submodule === 'edited')) {
    const edited = changes.find(({ submodule }) => submodule)?.path;
    throw new Error(
      edited
        ? `Nothing to commit: “${edited}” is a repository of its own. Commit what changed in there first.`
        : `Nothing to commit: git would only keep a pointer to the repository in “${repositories[0]}”`,
    );
  }
  const except = [...repositories, ...conflictPaths(changes)].map(excluded);
  try {
    // A commit takes only files that git knows of.
    await gitChecked(folder, ['add', '--intent-to-add', '--ignore-removal', '--', '.', ...except]);
    const scope = prefix && !merging ? '--only' : '--include';
    await gitChecked(folder, [...commitCommand(message, identity), scope, '--', '.'], WITH_HOOK);
  } catch (error) {
    await unstageNew(folder, changes).catch(() => {});
    throw error;
  }
}

async function unstageNew(folder: string, changes: GitFileChange[]): Promise<void> {
  const added = changes.filter(({ status }) => status === '??').map(({ path }) => literal(path));
  await inPieces(added, (paths) => gitChecked(folder, ['reset', '-q', '--', ...paths]));
}
