import { readdir, rm, stat } from 'node:fs/promises';
import { join, resolve } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { queryGit } from './git';

/**
 * Removes the locks of git commands that were ended by force: git would refuse to work there for ever. One that is
 * younger than `patienceMs` may still be needed, and gets that time.
 */
export async function removeStaleLocks(folder: string, patienceMs: number): Promise<void> {
  for (let locks = await findLocks(folder); locks.length > 0; locks = await findLocks(folder)) {
    const ages = await Promise.all(
      locks.map((path) =>
        stat(path).then(
          // One from the future is from before the clock was set back.
          ({ mtimeMs }) => Math.abs(Date.now() - mtimeMs),
          () => 0,
        ),
      ),
    );
    const stale = locks.filter((_, at) => ages[at]! >= patienceMs);
    await Promise.all(stale.map((path) => rm(path, { force: true })));
    if (stale.length < locks.length) await delay(200);
  }
}

async function findLocks(folder: string): Promise<string[]> {
  const git = await queryGit(folder, ['rev-parse', '--git-dir', '--git-common-dir']);
  const found: string[] = [];
  for (const path of new Set(
    git
      .split('\n')
      .filter(Boolean)
      .map((each) => resolve(folder, each)),
  )) {
    const refs = await readdir(join(path, 'refs'), { recursive: true }).catch(() => []);
    const names = [...(await readdir(path)), ...refs.map((name) => join('refs', name))];
    found.push(...names.filter((name) => name.endsWith('.lock')).map((name) => join(path, name)));
  }
  return found;
}
