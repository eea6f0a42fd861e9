import { expect, test } from 'vitest';
import { migrate, openDatabase } from './database';
import { insertRow } from './insert-row';

const first = `CREATE TABLE rooms (id TEXT PRIMARY KEY);
  CREATE TABLE notes (room_id TEXT NOT NULL REFERENCES rooms (id) ON DELETE CASCADE);`;
const second = `CREATE TABLE wider (id TEXT PRIMARY KEY, name TEXT NOT NULL DEFAULT 'Room');
  INSERT INTO wider (id) SELECT id FROM rooms;
  DROP TABLE rooms;
  ALTER TABLE wider RENAME TO rooms;`;

test('an old database gets the new steps alone, and keeps what it holds', () => {
  const db = openDatabase(':memory:');
  migrate(db, [{ name: 'rooms', migrations: [first] }]);
  db.exec("INSERT INTO rooms VALUES ('a'); INSERT INTO notes VALUES ('a');");
  const broken = () => migrate(db, [{ name: 'rooms', migrations: [first, `${second} nonsense`] }]);
  expect(broken).toThrow('syntax error');
  for (let start = 0; start < 2; start++) migrate(db, [{ name: 'rooms', migrations: [first, second] }]);
  expect(db.prepare('SELECT * FROM rooms JOIN notes ON room_id = id').all()).toEqual([
    { id: 'a', name: 'Room', room_id: 'a' },
  ]);
  expect(() => db.exec("INSERT INTO notes VALUES ('b')")).toThrow('FOREIGN KEY');
  expect(() => migrate(db, [{ name: 'rooms', migrations: [first] }])).toThrow('newer');
});

test('a server still starts on its data once a newer one has added to them', () => {
  const db = openDatabase(':memory:');
  const [known, further] = ['a', 'b'].map((name) => `ALTER TABLE rooms ADD COLUMN ${name} TEXT`) as [string, string];
  const today = { name: 'rooms', migrations: [first], additions: [known] };
  const newer = { ...today, additions: [known, further] };
  for (const schema of [today, newer, today, newer]) migrate(db, [schema]);
  expect(db.pragma('table_info(rooms)')).toHaveLength(3);
  // All that servers until the end of 2026 look at.
  const seen = db.prepare("SELECT max(step) FROM migrations WHERE family = 'rooms-additions'").pluck().get();
  expect(seen).toBe(0);
});

test('what can’t be stored fails, also where the row is asked for', () => {
  const db = openDatabase(':memory:');
  // Like a full disk, a reference that is looked at last fails only once the row is there to be read.
  db.exec(`CREATE TABLE rooms (id TEXT PRIMARY KEY);
    CREATE TABLE notes (room_id TEXT REFERENCES rooms (id) DEFERRABLE INITIALLY DEFERRED);`);
  expect(() => insertRow(db, 'notes', { room_id: 'gone' })).toThrow('FOREIGN KEY');
  insertRow(db, 'rooms', { id: 'a' });
  expect(insertRow(db, 'notes', { room_id: 'a' })).toEqual({ room_id: 'a' });
});
