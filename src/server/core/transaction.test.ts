/*
 * Makes a worker thread take the write lock of a database file, then runs a read followed by a
 * write through `transaction` on the main thread, which has to wait for the lock.
 */
import { once } from 'node:events';
import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { Worker } from 'node:worker_threads';
import { expect, onTestFinished, test } from 'vitest';
import { removeFolder } from '../../../test/remove-folder';
import { openDatabase } from './database';
import { transaction } from './transaction';

/** Holds the write lock for a moment, as a thread does that reads while a commit is written. */
const HOLD_LOCK = `
  const { parentPort, workerData } = require('node:worker_threads');
  const db = require('better-sqlite3')(workerData);
  db.exec('BEGIN IMMEDIATE');
  parentPort.postMessage('locked');
  setTimeout(() => db.close(), 200);`;

test('a transaction that reads before it writes waits while another thread has the lock', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'nuvra-lock-'));
  onTestFinished(() => removeFolder(folder));
  const db = openDatabase(join(folder, 'server.db'));
  db.exec('CREATE TABLE counts (n INTEGER); INSERT INTO counts VALUES (1)');
  const read = db.prepare<[], number>('SELECT n FROM counts').pluck();
  const thread = new Worker(HOLD_LOCK, { eval: true, workerData: db.name, execArgv: [] });
  const ended = once(thread, 'exit');
  // Without this message the update could run before the lock is taken, and the test would pass
  // without any waiting.
  await once(thread, 'message');
  // `run` gets its argument first, so the read precedes the write: 1 is read and 2 stored. The
  // wait blocks this thread, but the worker's timer runs on its own.
  transaction({ db }, () => db.prepare('UPDATE counts SET n = ?').run(read.get()! + 1));
  expect(read.get()).toBe(2);
  await ended;
  db.close();
});
