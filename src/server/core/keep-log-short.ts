import { stat } from 'node:fs/promises';
import type { Database } from './database';
import { inSpells } from './in-spells';
import { checkpointAside } from './read-aside';

const EVERY_MS = 2000;
const LONG = 4 * 1024 * 1024;

const STEPS = 50;

/** Writes much that nobody waits for, in small steps. These may be faster than the look at the log every other second. */
export async function writeInSpells(db: Database, step: () => boolean | Promise<boolean>): Promise<void> {
  let steps = 0;
  await inSpells(async () => {
    // That look tells of trouble.
    if (++steps % STEPS === 0) await checkpointAside(db).catch(() => {});
    return step();
  });
}

/**
 * Brings what the store's log holds into its file. That waits for the disk, so it happens on another thread; left alone,
 * it would hold up whichever commit comes next.
 */
export function keepLogShort(db: Database): () => void {
  let doneUpTo = 0;
  let isBusy = false;
  let isStopped = false;
  async function look(): Promise<void> {
    // Never open the files of the store here: closing them would end SQLite's own locks on them.
    const { size, mtimeMs } = await stat(`${db.name}-wal`);
    // The log keeps its length when it begins anew.
    if (isStopped || size < LONG || mtimeMs === doneUpTo) return;
    await checkpointAside(db);
    doneUpTo = mtimeMs;
  }
  const timer = setInterval(() => {
    if (isBusy) return;
    isBusy = true;
    look()
      .catch((error) => !isStopped && console.error('[server] log', error))
      .finally(() => {
        isBusy = false;
      });
  }, EVERY_MS);
  timer.unref();
  return () => {
    isStopped = true;
    clearInterval(timer);
  };
}
