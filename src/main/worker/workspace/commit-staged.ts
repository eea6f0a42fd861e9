import { randomUUID } from 'node:crypto';
import { copyFile, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { type CommitIdentity, identityOptions } from './commit-identity';
import { git, gitChecked } from './git';
import { readPrefix, readRepositoryChanges } from './git-status';

/** Commits what is staged in the agent's folder. What others staged elsewhere in the repository stays theirs. */
export async function commitStaged(folder: string, message: string, identity: CommitIdentity | null): Promise<void> {
  const commit = [...identityOptions(identity), 'commit', '-q', '-m', message];
  if (!(await stagedElsewhere(folder))) {
    await gitChecked(folder, commit);
    return;
  }
  const index = join(tmpdir(), `nuvra-index-${randomUUID()}`);
  const env = { GIT_INDEX_FILE: index };
  try {
    await copyFile(resolve(folder, (await git(folder, ['rev-parse', '--git-path', 'index'])).trim()), index);
    const elsewhere = [':/', ':(exclude).'];
    await gitChecked(folder, ['reset', '-q', '--', ...elsewhere], { env });
    await gitChecked(folder, commit, { env });
  } finally {
    await rm(index, { force: true });
  }
}

async function stagedElsewhere(folder: string): Promise<boolean> {
  const prefix = await readPrefix(folder);
  if (!prefix) return false;
  // A merge is committed as a whole.
  if (await git(folder, ['rev-parse', '-q', '--verify', 'MERGE_HEAD'])) return false;
  return (await readRepositoryChanges(folder)).some(({ staged, path }) => staged && !path.startsWith(prefix));
}
