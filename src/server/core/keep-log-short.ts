import { open } from 'node:fs/promises';
import { endianness } from 'node:os';
import type { Database } from './database';
import { inSpells } from './in-spells';
import { checkpointAside } from './read-aside';

const EVERY_MS = 2000;
/** In pages of 4 KB. Whichever commit begins the log anew waits for the disk, so that is to be seldom. */
const LONG = 8000;

/** How many pages the log holds, and how many of them the file has by now. The log's index says so in its first bytes. */
async function pagesInLog(db: Database): Promise<{ all: number; done: number }> {
  const index = await open(`${db.name}-shm`);
  try {
    const { buffer } = await index.read(Buffer.alloc(100), 0, 100, 0);
    const read = (at: number) => (endianness() === 'LE' ? buffer.readUInt32LE(at) : buffer.readUInt32BE(at));
    return { all: read(16), done: read(96) };
  } finally {
    await index.close();
  }
}

/**
 * Brings what the store's log holds into its file once that is much. It waits for the disk, so it happens on another
 * thread; left alone, it would hold up whichever commit comes next.
 */
async function shortenLog(db: Database): Promise<void> {
  const { all, done } = await pagesInLog(db);
  if (all >= LONG && done < all) await checkpointAside(db);
}

const STEPS = 50;

/** Writes much that nobody waits for, in small steps. These may be faster than the look at the log every other second. */
export async function writeInSpells(db: Database, step: () => boolean | Promise<boolean>): Promise<void> {
  let steps = 0;
  await inSpells(async () => {
    // That look tells of trouble.
    if (++steps % STEPS === 0) await shortenLog(db).catch(() => {});
    return step();
  });
}

export function keepLogShort(db: Database): () => void {
  let isBusy = false;
  let isStopped = false;
  const timer = setInterval(() => {
    if (isBusy) return;
    isBusy = true;
    shortenLog(db)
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
