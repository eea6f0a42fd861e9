import Sqlite from 'better-sqlite3';

export type Database = Sqlite.Database;

/** The tables of one feature. Steps are only ever added at the end: each runs once, in order. */
export interface Schema {
  name: string;
  migrations: string[];
}

export function openDatabase(path: string): Database {
  const db = new Sqlite(path);
  db.pragma('journal_mode = WAL');
  db.pragma('synchronous = NORMAL');
  db.pragma('busy_timeout = 4000');
  db.pragma('foreign_keys = ON');
  // In kibibytes. With the usual 16 MB the long lists of a large workspace are read from the file again each time.
  db.pragma('cache_size = -64000');
  return db;
}

/** Whether the store takes nothing at the moment, as with a full disk: the same may go well later. */
export const isStoreDown = (error: unknown) =>
  error instanceof Sqlite.SqliteError && /^SQLITE_(FULL|IOERR|BUSY|READONLY|CANTOPEN)/.test(error.code);

export function migrate(db: Database, schemas: Schema[]): void {
  db.exec(
    'CREATE TABLE IF NOT EXISTS migrations (family TEXT NOT NULL, step INTEGER NOT NULL, at INTEGER NOT NULL, PRIMARY KEY (family, step)) WITHOUT ROWID',
  );
  const done = db.prepare<[string], { step: number | null }>(
    'SELECT max(step) AS step FROM migrations WHERE family = ?',
  );
  const mark = db.prepare('INSERT INTO migrations (family, step, at) VALUES (?, ?, ?)');
  // A step that makes a table anew would else take along all that refers to it.
  db.pragma('foreign_keys = OFF');
  for (const { name, migrations } of schemas) {
    const next = (done.get(name)?.step ?? -1) + 1;
    if (next > migrations.length) throw new Error('The data is from a newer Nuvra server. Start that one.');
    migrations.slice(next).forEach((sql, index) => {
      db.transaction(() => {
        db.exec(sql);
        mark.run(name, next + index, Date.now());
      })();
    });
  }
  db.pragma('foreign_keys = ON');
}
