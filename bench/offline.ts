/*
 * Compares writing 4,000 chat messages through the offline cache with plain SQLite inserts of the
 * same rows, and finds the longest single stretch that reading them back holds the event loop.
 * Each round uses a new database file for either kind, as a second write into the same file would
 * meet rows that are already there. The bare and the cached writes take turns, so a slow spell of
 * the machine tends to hit both. All files live in one temporary folder that is removed at the
 * end.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type Database from 'better-sqlite3';
import type { ChatMessage } from '../src/common/chat';
import type { OfflineChat } from '../src/common/desktop';
import { offlineCache } from '../src/main/offline/cache';
import { offlineDatabase } from '../src/main/offline/database';

const COUNT = 4000;
const ROUNDS = 7;

/**
 * Contents run from 4 to 23 sentences. Only the odd messages think, with 1, 3, 5, 7 or 9
 * sentences; for the even ones the field is undefined, which JSON leaves out.
 */
const messages: ChatMessage[] = Array.from({ length: COUNT }, (_, i) => ({
  id: `message-${i}`,
  roomId: 'room',
  ts: 1_700_000_000_000 + i * 1000,
  role: i % 2 ? 'assistant' : 'user',
  content: 'The quick brown fox jumps over the lazy dog. '.repeat(4 + (i % 20)),
  thinking: i % 2 ? 'Let me look at the folder first. '.repeat(i % 10) : undefined,
  status: 'done',
}));

/**
 * Only for steps that finish synchronously: a promise would be returned at once and its work
 * missed.
 */
function timed(step: () => void): number {
  const start = performance.now();
  step();
  return performance.now() - start;
}

/**
 * Sorts the array it is given in place. With seven rounds it takes the fourth value.
 */
const median = (values: number[]) => values.sort((a, b) => a - b)[Math.floor(values.length / 2)]!;

/** The same rows written by SQLite alone, into the same tables with the same settings. */
function writeBare(db: Database.Database): number {
  // Turning the messages into JSON and preparing the statement stay outside the timing, so the
  // bare figure covers only the inserts and their commit.
  const rows = messages.map((message) => [message.id, message.ts, JSON.stringify(message)]);
  const insert = db.prepare(`INSERT INTO messages VALUES ('user', 'room', ?, ?, ?)`);
  return timed(() =>
    db.transaction(() => {
      for (const row of rows) insert.run(row);
    })(),
  );
}

export async function run(): Promise<{ name: string; value: string; limit?: string; ok?: boolean }[]> {
  const folder = mkdtempSync(join(tmpdir(), 'nuvra-bench-'));
  try {
    const bare: number[] = [];
    const ours: number[] = [];
    let longestTurn = 0;
    for (let round = 0; round < ROUNDS; round++) {
      for (const kind of ['bare', 'ours']) {
        const database = offlineDatabase(join(folder, `${kind}-${round}.db`));
        const cache = offlineCache(database);
        // A first use before the clock starts, so that what it costs once isn't charged to either
        // way of writing.
        database.use(0, () => 0);
        if (kind === 'bare') {
          bare.push(database.use(0, writeBare));
        } else {
          ours.push(timed(() => cache.upsertOfflineMessages('user', 'room', messages)));
          let before: OfflineChat['olderCached'];
          do {
            // Gives the loop back between two reads. Each turn is then a stretch of its own, and
            // the longest one is what other work would have to wait.
            await new Promise((resolve) => setImmediate(resolve));
            const turn = timed(() => {
              const chat = cache.getOfflineChat('user', 'room', before);
              // As it travels to the page: JSON inside a command that is JSON itself.
              JSON.stringify({ expression: JSON.stringify(chat) });
              // Where to go on reading: olderCached leads to the next older part, and the loop
              // ends when it is empty or there is no chat.
              before = chat?.olderCached;
            });
            longestTurn = Math.max(longestTurn, turn);
          } while (before);
        }
        // Closed in every round, before the folder with the file is deleted.
        database.closeOfflineDb();
      }
    }
    // Medians of 30 ms and 15 ms would give 2.00 times, which is within the limit.
    const ratio = median(ours) / median(bare);
    return [
      {
        name: `writing ${COUNT} messages, against the same rows through bare SQLite`,
        value: `${ratio.toFixed(2)} times (${median(ours).toFixed(0)} ms)`,
        limit: '2.5 times',
        ok: ratio <= 2.5,
      },
      {
        name: `reading ${COUNT} messages: longest time that the host's loop is held`,
        value: `${longestTurn.toFixed(1)} ms`,
        limit: '30 ms',
        ok: longestTurn <= 30,
      },
    ];
  } finally {
    rmSync(folder, { recursive: true, force: true });
  }
}
