/*
 * Puts the offline database through killed writers, damaged files, a full disk and a path that
 * can't be opened, on real files in a new folder for each test. `open()` joins the database and
 * the cache on top of it, and the file itself is opened only at the first call. So a test can
 * damage the file or change `path` beforehand. Errors on the console are muted, since recovering
 * from damage logs them.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, readdirSync, readFileSync, rmSync, statSync, truncateSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { createInterface } from 'node:readline';
import { fileURLToPath } from 'node:url';
import Database from 'better-sqlite3';
import { build } from 'vite';
import { afterAll, afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { ChatMessage } from '../../common/chat';
import { offlineCache } from './cache';
import { offlineDatabase } from './database';

const ROOT = fileURLToPath(new URL('../../..', import.meta.url));
/**
 * Inside `node_modules` the built writer still finds `better-sqlite3`, which is left out of the
 * bundle. The process id keeps runs at the same time apart.
 */
const BUILT = join(ROOT, `node_modules/.cache/nuvra-writer-${process.pid}`);

/** Built once: fifty starts straight from the sources would take five times as long. */
async function buildWriter(): Promise<void> {
  await build({
    ...{ root: ROOT, configFile: false, logLevel: 'error' },
    build: { ssr: 'src/main/testing/offline-writer.ts', outDir: BUILT, target: 'node20' },
    ssr: { external: ['better-sqlite3'] },
  });
}
afterAll(() => rmSync(BUILT, { recursive: true, force: true }));

let folder: string;
let path: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'nuvra-database-'));
  path = join(folder, 'offline.db');
  vi.spyOn(console, 'error').mockImplementation(() => {});
});
afterEach(() => {
  vi.restoreAllMocks();
  rmSync(folder, { recursive: true, force: true });
});

/**
 * Each message has 250 characters of content, so a thousand of them fill well over fifty database
 * pages and leave enough to damage.
 */
const messages = (count: number) =>
  Array.from({ length: count }, (_, i) => ({ id: `m${i}`, ts: i, content: 'word '.repeat(50) }) as ChatMessage);

function open() {
  const database = offlineDatabase(path);
  return { ...offlineCache(database), ...database };
}
const movedAside = () => readdirSync(folder).filter((name) => name.includes('.broken-'));

/** Starts a writer, kills it in the middle of its work and answers the last batch that it knew to be stored. */
async function writeUntilKilled(file: string, first: number): Promise<number> {
  const writer = spawn(process.execPath, [join(BUILT, 'offline-writer.js'), file, String(first)], {
    stdio: ['ignore', 'pipe', 'inherit'],
  });
  // At least one batch past `first` and at most forty, so that the kill comes at a different point
  // each time.
  const stopAfter = first + 1 + Math.floor(Math.random() * 40);
  let stored = -1;
  createInterface({ input: writer.stdout }).on('line', (line) => {
    stored = Number(line);
    if (stored >= stopAfter) writer.kill('SIGKILL');
  });
  // Unlike 'exit', 'close' waits for the output to end, so lines that were printed before the kill
  // still count.
  await once(writer, 'close');
  return stored;
}

test('fifty kills in the middle of writing lose no stored message and leave a sound database', async () => {
  await buildWriter();
  // Ten files are written side by side and each writer is killed five times, always going on with
  // the file the last kill left.
  const rounds = Array.from({ length: 10 }, async (_, n) => {
    const file = join(folder, `${n}.db`);
    const stored: string[] = [];
    for (let first = 0, kills = 0; kills < 5; kills++) {
      const last = await writeUntilKilled(file, first);
      expect(last).toBeGreaterThan(first);
      for (let batch = first; batch <= last; batch++)
        stored.push(...Array.from({ length: 20 }, (_, i) => `${batch}-${i}`));
      // The writer may have stored more batches than it could report. The gap keeps the next ids
      // clear of those: after 17 it goes on at 1017.
      first = last + 1000;
    }
    // Opened directly and not through `offlineDatabase`, which would put a damaged file aside and
    // so hide the damage.
    const db = new Database(file);
    expect(db.pragma('integrity_check', { simple: true })).toBe('ok');
    const held = new Set(db.prepare('SELECT message_id FROM messages').pluck().all());
    db.close();
    expect(stored.filter((id) => !held.has(id))).toEqual([]);
  });
  await Promise.all(rounds);
});

test.each([
  ['is something else', () => writeFileSync(path, 'this is a letter, not a database\n'.repeat(500))],
  ['lost its second half', () => truncateSync(path, Math.floor(statSync(path).size / 8192) * 4096)],
  [
    'was scribbled over',
    () => {
      const bytes = readFileSync(path);
      // The first 4096 bytes, with the file's header, stay as they are, so this damage may show
      // only when a later page is read.
      for (let at = 4096; at < bytes.length; at += 512) bytes.fill(0xa5, at, at + 300);
      writeFileSync(path, bytes);
    },
  ],
])('a file that %s is put aside and the cache goes on with an empty one', (_, damage) => {
  const before = open();
  before.upsertOfflineMessages('u', 'r', messages(1000));
  // Closing brings the write-ahead log into the main file, so the damage hits the stored messages.
  before.closeOfflineDb();
  damage();
  const after = open();
  after.upsertOfflineMessages('u', 'new', messages(3));
  // Damage that the first write didn't meet can come up in this read. The file is then put aside
  // together with that write, which is why the same three messages are written again.
  after.getOfflineChat('u', 'r');
  after.upsertOfflineMessages('u', 'new', messages(3));
  expect(after.getOfflineChat('u', 'new')?.messages).toHaveLength(3);
  expect(movedAside()).toHaveLength(1);
  after.closeOfflineDb();
  const db = new Database(path);
  expect(db.pragma('integrity_check', { simple: true })).toBe('ok');
  db.close();
});

test('damage that shows only while the application runs takes the write-ahead files along', () => {
  const cache = open();
  cache.upsertOfflineMessages('u', 'r', messages(10));
  // Passes for an error of SQLite without a damaged file: `isDamage` looks at the class and at how
  // the code begins.
  const damaged = Object.assign(Object.create(Database.SqliteError.prototype), { code: 'SQLITE_CORRUPT_INDEX' });
  let calls = 0;
  const answer = cache.use('none', () => {
    calls += 1;
    if (calls === 1) throw damaged;
    return 'second try';
  });
  expect(answer).toBe('second try');
  expect(movedAside().length).toBeGreaterThan(0);
  expect(cache.getOfflineChat('u', 'r')).toBeNull();
  cache.closeOfflineDb();
});

test('what an earlier version stored is still there, and is copied once more', () => {
  const before = open();
  before.upsertOfflineMessages('u', 'r', messages(3));
  before.closeOfflineDb();
  const earlier = new Database(path);
  // Leaves the table as it was before it had this column. Opening adds it again, and the copy
  // state then has neither pages nor a tag, so the next copy asks for everything.
  earlier.exec('ALTER TABLE room_state DROP COLUMN copy');
  earlier.close();
  const after = open();
  expect(after.getOfflineChat('u', 'r')?.messages).toHaveLength(3);
  expect(after.getOfflineCopy('u', 'r')).toEqual({ pages: [] });
  after.closeOfflineDb();
});

test('a full disk costs the write at hand and nothing that is stored', () => {
  const cache = open();
  cache.upsertOfflineMessages('u', 'r', messages(10));
  const pages = cache.use(0, (db) => Number(db.pragma('page_count', { simple: true })));
  // The limit belongs to the connection, so it has to be set through the one that the cache keeps
  // open. Two more pages are far too few for 2000 messages. The error is not one of damage, so it
  // reaches the caller and the file stays in place.
  cache.use(null, (db) => db.pragma(`max_page_count = ${pages + 2}`));
  expect(() => cache.upsertOfflineMessages('u', 'r2', messages(2000))).toThrow(/full/);
  expect(cache.getOfflineChat('u', 'r')?.messages).toHaveLength(10);
  expect(cache.getOfflineChat('u', 'r2')).toBeNull();
  cache.use(null, (db) => db.pragma('max_page_count = 100000'));
  cache.upsertOfflineMessages('u', 'r2', messages(2000));
  expect(cache.getOfflineChat('u', 'r2')?.messages).toHaveLength(200);
  expect(movedAside()).toEqual([]);
  cache.closeOfflineDb();
});

test('a file that can not be opened now is tried again at the next call', () => {
  // A plain file stands where the folder should be, so the folder can't be made. The first write
  // is dropped without an error, and as no connection was kept, the next call after the file is
  // gone opens the database.
  writeFileSync(join(folder, 'file'), '');
  path = join(folder, 'file', 'offline.db');
  const cache = open();
  cache.upsertOfflineMessages('u', 'r', messages(1));
  expect(cache.getOfflineChat('u', 'r')).toBeNull();
  rmSync(join(folder, 'file'));
  cache.upsertOfflineMessages('u', 'r', messages(1));
  expect(cache.getOfflineChat('u', 'r')?.messages).toHaveLength(1);
  cache.closeOfflineDb();
});
