import type { Database } from './database';

type Value = string | number | null;

/**
 * Sets columns of the row with that id and says whether any of them changed; `undefined` leaves a column as it is.
 * The keys become part of the statement, so they are written in the code and never come from a request.
 */
export function updateRow(
  db: Database,
  table: string,
  id: string,
  changes: Record<string, Value | undefined>,
): boolean {
  const columns = Object.keys(changes).filter((column) => changes[column] !== undefined);
  if (columns.length === 0) return false;
  const names = columns.join(', ');
  const values = columns.map((column) => `@${column}`).join(', ');
  const sql = `UPDATE ${table} SET (${names}) = (${values}) WHERE id = @id AND (${names}) IS NOT (${values})`;
  return db.prepare(sql).run({ ...changes, id }).changes > 0;
}
