import { existsSync, mkdirSync, renameSync } from 'node:fs';
import { dirname } from 'node:path';
import Database from 'better-sqlite3';

export type Connection = Database.Database;

const SCHEMA = `
  CREATE TABLE IF NOT EXISTS rooms (
    user_id TEXT NOT NULL,
    room_id TEXT NOT NULL,
    scope_key TEXT NOT NULL,
    json TEXT NOT NULL,
    updated_at INTEGER NOT NULL,
    PRIMARY KEY (user_id, room_id)
  );
  CREATE TABLE IF NOT EXISTS room_state (
    user_id TEXT NOT NULL,
    room_id TEXT NOT NULL,
    agents_json TEXT NOT NULL DEFAULT '[]',
    has_more INTEGER NOT NULL DEFAULT 0,
    has_more_by_agent TEXT NOT NULL DEFAULT '{}',
    synced_at INTEGER NOT NULL DEFAULT 0,
    opened_at INTEGER NOT NULL DEFAULT 0,
    attempted_at INTEGER NOT NULL DEFAULT 0,
    PRIMARY KEY (user_id, room_id)
  );
  CREATE TABLE IF NOT EXISTS messages (
    user_id TEXT NOT NULL,
    room_id TEXT NOT NULL,
    message_id TEXT NOT NULL,
    ts INTEGER NOT NULL,
    json TEXT NOT NULL,
    PRIMARY KEY (user_id, room_id, message_id)
  );
  CREATE INDEX IF NOT EXISTS idx_offline_messages_room ON messages (user_id, room_id, ts, message_id);
`;

/** Opens the file with its settings and tables; throws when it can't. */
function connect(path: string): Connection {
  const db = new Database(path, { timeout: 4000 });
  try {
    db.pragma('journal_mode = WAL');
    db.pragma('synchronous = NORMAL');
    db.pragma('foreign_keys = ON');
    db.exec(SCHEMA);
    const columns = db.prepare("SELECT name FROM pragma_table_info('room_state')").pluck().all();
    // Earlier versions leave it alone, and it goes with its row.
    if (!columns.includes('copy')) db.exec("ALTER TABLE room_state ADD COLUMN copy TEXT NOT NULL DEFAULT ''");
    return db;
  } catch (error) {
    db.close();
    throw error;
  }
}

/** SQLite's own word that the file's content is broken. A full disk or a locked file say nothing about the content. */
function isDamage(error: unknown): boolean {
  const code = error instanceof Database.SqliteError ? error.code : '';
  return code.startsWith('SQLITE_CORRUPT') || code === 'SQLITE_NOTADB';
}

export type OfflineDatabase = ReturnType<typeof offlineDatabase>;

/**
 * The file of the offline cache, opened at its first use. It is only a copy: a damaged file is put aside and an empty
 * one takes its place, and when it can't be opened at all the application goes on without it until the next call.
 */
export function offlineDatabase(dbPath: string) {
  let db: Connection | null = null;

  function openDatabase(): Connection {
    if (db) return db;
    mkdirSync(dirname(dbPath), { recursive: true });
    db = connect(dbPath);
    return db;
  }

  function closeOfflineDb(): void {
    try {
      db?.close();
    } catch (error) {
      console.error('[offline] close failed', error);
    }
    db = null;
  }

  function moveAside(): void {
    closeOfflineDb();
    const aside = `${dbPath}.broken-${Date.now()}`;
    for (const part of ['', '-wal', '-shm']) {
      if (existsSync(dbPath + part)) renameSync(dbPath + part, aside + part);
    }
  }

  /** Opens the database, past a damaged file; null when there is none to be had now. */
  function available(): Connection | null {
    try {
      try {
        return openDatabase();
      } catch (error) {
        if (!isDamage(error)) throw error;
        console.error('[offline] open failed, starting a fresh database', error);
        moveAside();
        return openDatabase();
      }
    } catch (error) {
      console.error('[offline] sqlite unavailable', error);
      return null;
    }
  }

  /** Runs one step on the cache; `none` is the answer while there is no database. */
  function use<T>(none: T, step: (db: Connection) => T): T {
    const connection = available();
    if (!connection) return none;
    try {
      return step(connection);
    } catch (error) {
      if (!isDamage(error)) throw error;
      console.error('[offline] the database is damaged, starting a fresh one', error);
      moveAside();
      const fresh = available();
      return fresh ? step(fresh) : none;
    }
  }

  return {
    closeOfflineDb,
    use,

    /** The same as one transaction that takes the write lock at its start: all of it is stored or nothing. */
    change: <T>(none: T, step: (db: Connection) => T): T => use(none, (db) => db.transaction(step).immediate(db)),
  };
}
