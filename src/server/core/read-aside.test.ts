import { mkdtempSync } from 'node:fs';
import { readdir, stat } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { removeFolder } from '../../../test/remove-folder';
import { openDatabase } from './database';
import { writeInSpells } from './keep-log-short';
import { checkpointAside, closeReaders, readAside } from './read-aside';

const COUNT_FOR_LONG =
  'WITH RECURSIVE n (i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < 3000000) SELECT count(*) AS count FROM n';

test('a long read leaves the others their turn, sees what is committed, and writes nothing', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'nuvra-read-'));
  onTestFinished(() => removeFolder(folder));
  const db = openDatabase(join(folder, 'server.db'));
  db.exec('CREATE TABLE texts (body TEXT)');
  const order: string[] = [];
  const long = readAside(db, COUNT_FOR_LONG).then(() => order.push('the long read'));
  db.prepare("INSERT INTO texts VALUES ('one')").run();
  order.push('a write');
  await long;
  expect(order).toEqual(['a write', 'the long read']);

  await expect(readAside(db, "INSERT INTO texts VALUES ('two') RETURNING body")).rejects.toThrow('readonly');
  await expect(readAside(db, 'SELECT title FROM texts')).rejects.toThrow('no such column');
  expect(await readAside(db, 'SELECT body FROM texts WHERE body <> @other', { other: 'two' })).toEqual([
    { body: 'one' },
  ]);

  expect(await checkpointAside(db)).toMatchObject([{ busy: 0 }]);

  // Much writing grows no log of its own length, whose last commit would have to wait for all of it.
  const write = db.prepare('INSERT INTO texts VALUES (zeroblob(400000))');
  let left = 250;
  await writeInSpells(db, () => write.run().changes > 0 && --left > 0);
  expect((await stat(`${db.name}-wal`)).size).toBeLessThan(60_000_000);
  expect((await stat(db.name)).size).toBeGreaterThan(30_000_000);
  await closeReaders(db);
  await expect(readAside(db, 'SELECT body FROM texts')).rejects.toThrow('closed');
  db.close();
  // Whoever closes a store last puts its log back into it.
  expect(await readdir(folder)).toEqual(['server.db']);
});

test('a read that comes while an idle thread ends gets another, and both leave the store tidy', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'nuvra-read-'));
  onTestFinished(() => removeFolder(folder));
  const db = openDatabase(join(folder, 'server.db'));
  db.exec('CREATE TABLE texts (body TEXT)');
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  for (let n = 1; n <= 3; n++) {
    expect(await readAside(db, 'SELECT @n AS n', { n })).toEqual([{ n }]);
    vi.runOnlyPendingTimers();
  }
  await closeReaders(db);
  db.close();
  expect(await readdir(folder)).toEqual(['server.db']);
});
