import { mkdtempSync } from 'node:fs';
import { lstat, readdir, rm, utimes } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

export const RUN_FOLDER_PREFIX = 'nuvra-run-';
/** Older versions name theirs without it, and don't touch them again. */
const TOUCHED_PREFIX = `${RUN_FOLDER_PREFIX}live-`;

const TOUCH_EVERY_MS = 60_000;
/** Between two looks each live run touches its folder. */
export const LOOK_EVERY_MS = 5 * TOUCH_EVERY_MS;
const STALE_AFTER_MS = 3 * 3600_000;
/** For the folders of older versions: no run takes this long. */
const MAX_RUN_MS = 8 * 24 * 3600_000;

/**
 * The private folder of one run, which is touched for as long as it is there. Workers in several containers may share the
 * place, and none knows the processes of the others.
 */
export function createRunFolder(): string {
  const path = mkdtempSync(join(tmpdir(), TOUCHED_PREFIX));
  const timer = setInterval(() => {
    const now = new Date();
    utimes(path, now, now).catch(({ code }) => code === 'ENOENT' && clearInterval(timer));
  }, TOUCH_EVERY_MS);
  timer.unref();
  return path;
}

/** The folders that were stale at the last look, with the time of their last touch. */
let stale = new Map<string, number>();

/**
 * Removes the folders, with the secrets in them, that a crash of the computer or the container has left behind. The first
 * look only notes them: right after a computer has slept, the folders of its live runs are stale too.
 */
export async function removeOrphanedRunFolders(): Promise<void> {
  const noted = stale;
  stale = new Map();
  const names = await readdir(tmpdir()).catch(() => []);
  for (const name of names.filter((each) => each.startsWith(RUN_FOLDER_PREFIX))) {
    const path = join(tmpdir(), name);
    const stats = await lstat(path).catch(() => null);
    if (!stats?.isDirectory() || stats.uid !== (process.getuid?.() ?? stats.uid)) continue;
    const { mtimeMs } = stats;
    if (Date.now() - mtimeMs < (name.startsWith(TOUCHED_PREFIX) ? STALE_AFTER_MS : MAX_RUN_MS)) continue;
    if (noted.get(path) === mtimeMs) await rm(path, { recursive: true, force: true }).catch(() => {});
    else stale.set(path, mtimeMs);
  }
}
