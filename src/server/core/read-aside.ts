import { once } from 'node:events';
import { Worker } from 'node:worker_threads';
import type { Database } from './database';
import { threadProgram } from './thread-program';

interface Reader {
  thread: Worker;
  waiting: Map<number, { done: (rows: never[]) => void; fail: (error: Error) => void }>;
  idle?: NodeJS.Timeout;
  /** It gets no more work, and still has its files open. */
  isLeaving?: boolean;
}

interface Prepared {
  sql: string;
  /** Makes the temporary tables that it reads, unless they are there. */
  needs?: string;
}

/** A second one, so that a prompt's memory doesn't wait for somebody's long list. */
const MAX_READERS = 2;
/** A thread takes as much memory as a small program, and the next one is there at once. */
const IDLE_MS = 3000;

const readers = new WeakMap<Database, Reader[]>();
const closed = new WeakSet<Database>();
let lastId = 0;

function startReader(db: Database): Reader {
  const thread = new Worker(threadProgram('reading-thread', import.meta.url), { workerData: db.name, execArgv: [] });
  const reader: Reader = { thread, waiting: new Map() };
  const all = readers.get(db) ?? [];
  readers.set(db, all);
  all.push(reader);
  function end(error: Error): void {
    if (all.includes(reader)) all.splice(all.indexOf(reader), 1);
    for (const { fail } of reader.waiting.values()) fail(error);
    reader.waiting.clear();
  }
  thread.on('message', ({ id, rows, error, code }) => {
    const waiting = reader.waiting.get(id);
    reader.waiting.delete(id);
    if (error) waiting?.fail(Object.assign(new Error(error), { code }));
    else waiting?.done(rows);
    if (reader.waiting.size > 0) return;
    reader.idle = setTimeout(() => {
      reader.isLeaving = true;
      thread.postMessage({});
    }, IDLE_MS).unref();
  });
  thread.on('error', end);
  thread.on('exit', () => end(new Error('The store is closed.')));
  // It holds up nobody who is done.
  thread.unref();
  return reader;
}

function freeReader(db: Database): Reader {
  const all = (readers.get(db) ?? []).filter(({ isLeaving }) => !isLeaving);
  const [freest] = all.toSorted((a, b) => a.waiting.size - b.waiting.size);
  return freest && (freest.waiting.size === 0 || all.length === MAX_READERS) ? freest : startReader(db);
}

/**
 * What a statement reads that may take long, such as a search: on a thread of its own, so that everybody else is served
 * meanwhile. It sees what is committed, so it is nothing for the middle of a transaction.
 */
export function readAside<Row>(db: Database, sql: string | Prepared, ...values: unknown[]): Promise<Row[]> {
  const statement = typeof sql === 'string' ? { sql } : sql;
  // Nobody else can open a store that lies in memory.
  if (db.memory) {
    if (statement.needs) db.exec(statement.needs);
    return Promise.resolve(db.prepare<unknown[], Row>(statement.sql).all(...values));
  }
  return send(db, { ...statement, values });
}

/** A long list as one JSON text. Of each record, with commas between them, there is its id, its length and a digest. */
export interface JsonList {
  body: Uint8Array<ArrayBuffer>;
  ids: string;
  sizes: string;
  digests: string;
}

/**
 * The same for a statement that reads a list: its one row has all but the digests. The first record starts at `listStart`.
 * Undefined without any record.
 */
export async function readListAside(
  db: Database,
  listStart: number,
  sql: string,
  ...values: unknown[]
): Promise<JsonList | undefined> {
  const [list] = await send<JsonList | { body: null }>(db, { sql, values, listStart });
  return list?.body ? list : undefined;
}

/** Has another thread bring the log of the store into its file, as far as that holds up nobody. */
export const checkpointAside = (db: Database): Promise<unknown> => send(db, { isCheckpoint: true });

function send<Row>(db: Database, message: object): Promise<Row[]> {
  // A new thread would keep its files open.
  if (closed.has(db)) return Promise.reject(new Error('The store is closed.'));
  const { thread, waiting, idle } = freeReader(db);
  clearTimeout(idle);
  return new Promise((done, fail) => {
    const id = ++lastId;
    waiting.set(id, { done, fail });
    thread.postMessage({ id, ...message });
  });
}

/** Call it before the store is closed, which then tidies up its files. */
export async function closeReaders(db: Database): Promise<void> {
  closed.add(db);
  const closing = (readers.get(db) ?? []).map(async ({ thread }) => {
    thread.ref();
    const gone = once(thread, 'exit');
    thread.postMessage({});
    await gone;
  });
  await Promise.all(closing);
}
