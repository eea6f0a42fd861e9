import { createHash } from 'node:crypto';
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { migrate, openDatabase, stepLists } from './core/database';
import { features } from './features';

const NOTED = join(import.meta.dirname, 'migrations.txt');

/** What SQLite makes of it, whatever its comments say. */
const fingerprint = (sql: string) =>
  createHash('sha256').update(sql.replaceAll(/--.*/g, '').replaceAll(/\s+/g, ' ').trim()).digest('hex').slice(0, 12);

test('each step that people’s data have gone through is still there as it was', () => {
  const steps = stepLists(features).flatMap(({ name, steps: list }) =>
    list.map((sql, step) => `${name} ${step} ${fingerprint(sql)}`),
  );
  expect(steps).toEqual(expect.arrayContaining(readFileSync(NOTED, 'utf8').split('\n').filter(Boolean)));
  // New ones are noted by themselves, to be committed with them.
  writeFileSync(NOTED, `${steps.join('\n')}\n`);
});

test('data of the versions that had a later step in another list are opened, with all steps done', () => {
  const db = openDatabase(':memory:');
  migrate(db, features);
  const done = () => db.prepare('SELECT family, step FROM migrations').all();
  const all = done();
  db.exec(`DELETE FROM migrations WHERE family = 'moved-dms';
    UPDATE migrations SET family = 'dms', step = 1 WHERE family = 'unread-dms'`);
  migrate(db, features);
  expect(done()).toEqual(all);
});
