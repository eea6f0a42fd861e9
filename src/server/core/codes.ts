import type { Database } from './database';
import { insertRow } from './insert-row';
import { hashCode, newCode } from './secrets';

/** The rows of a table that somebody comes back to with a code, as by a link, until they expire. Only its hash is kept. */
export const codesIn = <Row extends object>(table: string, column = 'hash') => ({
  /** Answers the code. */
  issue(db: Database, row: Row, lifetimeMs: number, code = newCode()): string {
    db.prepare(`DELETE FROM ${table} WHERE expires_at < ?`).run(Date.now());
    insertRow(db, table, { ...row, [column]: hashCode(code), expires_at: Date.now() + lifetimeMs });
    return code;
  },
  /** Undefined for an unknown, used or expired one. */
  find: (db: Database, code: string): Row | undefined =>
    db
      .prepare<unknown[], Row>(`SELECT * FROM ${table} WHERE ${column} = ? AND expires_at > ?`)
      .get(hashCode(code), Date.now()),
  remove: (db: Database, code: string) => db.prepare(`DELETE FROM ${table} WHERE ${column} = ?`).run(hashCode(code)),
});
