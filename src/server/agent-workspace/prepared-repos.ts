import type { ServerContext } from '../core/app';
import type { Database } from '../core/database';
import { newId } from '../core/secrets';
import { startIfKnown } from '../github/check-base';
import { machineLink } from '../machines/link';
import type { MachineRow } from '../machines/machine';
import { githubTokenOn } from '../runs/github-token-on';

export const preparedRepoMigration = `CREATE TABLE prepared_repos (
  machine_id TEXT NOT NULL REFERENCES machines (id) ON DELETE CASCADE,
  path TEXT NOT NULL,
  repo_url TEXT NOT NULL,
  starting_ref TEXT NOT NULL,
  branch TEXT NOT NULL,
  PRIMARY KEY (machine_id, path)
) STRICT, WITHOUT ROWID;`;

/** What a checkout on a machine was made of. */
export interface PreparedRepo {
  repoUrl: string;
  /** Empty for the repository's own main branch. */
  startingRef: string;
  branch: string;
}

/** Clones a repository on a machine, into a folder and onto a branch of its own, and gives the folder's path. */
export async function prepareRepo(
  ctx: ServerContext,
  machine: MachineRow,
  wanted: { repoUrl: string; startingRef: string; orgId: string },
): Promise<string> {
  const id = newId().slice(0, 8);
  const repoUrl = wanted.repoUrl.trim();
  const startingRef = await startIfKnown(ctx, wanted.orgId, repoUrl, wanted.startingRef);
  const name = /([\w.-]+?)(?:\.git)?\/*$/.exec(repoUrl)?.[1]?.replace(/^\.+/, '') || 'repository';
  const branch = `nuvra/${id}`;
  const { path } = await machineLink(ctx).request(machine.id, 'worker:prepare-repo', {
    dir: `${name}-${id}`,
    repoUrl,
    ...(startingRef && { ref: startingRef }),
    branch,
    ...githubTokenOn(ctx, machine, wanted.orgId),
  });
  ctx.db
    .prepare(
      'INSERT OR REPLACE INTO prepared_repos (machine_id, path, repo_url, starting_ref, branch) VALUES (?, ?, ?, ?, ?)',
    )
    // The address is shown to everyone in the room; a sign-in that somebody put into it isn't.
    .run(machine.id, path, repoUrl.replace(/^(https?:\/\/)[^/@]*@/, '$1'), startingRef, branch);
  return path;
}

/** What is known of a folder that was prepared here; null for one that a person picked. */
export function preparedRepo(db: Database, machineId: string, path: string): PreparedRepo | null {
  const row = db
    .prepare<string[], PreparedRepo>(
      `SELECT repo_url AS repoUrl, starting_ref AS startingRef, branch FROM prepared_repos
       WHERE machine_id = ? AND path = ?`,
    )
    .get(machineId, path);
  return row ?? null;
}
