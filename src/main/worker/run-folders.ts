import { lstat, mkdtemp, readdir, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { isRunning } from './process';

export const RUN_FOLDER_PREFIX = 'nuvra-run-';
/** Folders of older versions name no process; no run takes this long. */
const MAX_UNNAMED_AGE_MS = 8 * 24 * 3600_000;

/** The private folder of one run. Its name holds the worker's process id, since several workers share the place. */
export const createRunFolder = () => mkdtemp(join(tmpdir(), `${RUN_FOLDER_PREFIX}${process.pid}-`));

/** Removes the folders, with the secrets in them, that killed workers have left behind. */
export async function removeOrphanedRunFolders(): Promise<void> {
  const names = await readdir(tmpdir()).catch(() => []);
  for (const name of names.filter((each) => each.startsWith(RUN_FOLDER_PREFIX))) {
    const path = join(tmpdir(), name);
    const stats = await lstat(path).catch(() => null);
    if (!stats?.isDirectory() || stats.uid !== (process.getuid?.() ?? stats.uid)) continue;
    const pid = /^(\d+)-/.exec(name.slice(RUN_FOLDER_PREFIX.length))?.[1];
    const isOrphan = pid ? !isRunning(Number(pid)) : Date.now() - stats.mtimeMs > MAX_UNNAMED_AGE_MS;
    if (isOrphan) await rm(path, { recursive: true, force: true }).catch(() => {});
  }
}
