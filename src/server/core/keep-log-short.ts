import { open, stat } from 'node:fs/promises';
import { setTimeout as sleep } from 'node:timers/promises';
import type { Database } from './database';
import { checkpointAside } from './read-aside';

const EVERY_MS = 2000;
const LONG = 4 * 1024 * 1024;

/** At most so long at a time, and then a pause of twice as long, in which everybody else has the server. */
const SPELL_MS = 8;
const STEPS = 50;

/** Repeats a small step of writing much that nobody waits for, until it answers false. */
export async function writeInSpells(db: Database, step: () => boolean | Promise<boolean>): Promise<void> {
  let began = performance.now();
  for (let steps = 1; await step(); steps++) {
    // They may be faster than the look at the log every other second, which tells of trouble.
    if (steps % STEPS === 0) await checkpointAside(db).catch(() => {});
    const spent = performance.now() - began;
    if (spent < SPELL_MS) continue;
    await sleep(spent * 2);
    began = performance.now();
  }
}

/** Has the disk take in what was committed, so that a power cut takes none of it back. */
async function syncLog(path: string): Promise<void> {
  const log = await open(path, 'r+');
  try {
    await log.datasync();
  } finally {
    await log.close();
  }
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
    // Never open the other files of the store here: closing them would end SQLite's own locks on them.
    const path = `${db.name}-wal`;
    const { size, mtimeMs } = await stat(path);
    if (isStopped || mtimeMs === doneUpTo) return;
    // The log keeps its length when it begins anew.
    await (size < LONG ? syncLog(path) : checkpointAside(db));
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
