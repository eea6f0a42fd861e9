import type { Database } from './database';

const insert =
  (verb: string) =>
  <Row extends object>(db: Database, table: string, row: Partial<Row>): Row => {
    const columns = Object.keys(row).filter((column) => row[column as keyof Row] !== undefined);
    const sql = `${verb} INTO ${table} (${columns}) VALUES (${columns.map((column) => `@${column}`)}) RETURNING *`;
    return db.prepare<[object], Row>(sql).get(row)!;
  };

/**
 * Adds a row and answers it as it is stored; whatever is missing or `undefined` has its column's default. As with
 * `updateRow` the keys are written in the code and never come from a request.
 */
export const insertRow = insert('INSERT');

/** The same, in place of the row with that key if there is one. */
export const putRow = insert('REPLACE');
