import type { Database } from './database';

/**
 * A workspace's settings of one kind, stored as one JSON value in that table's column. What nobody has changed yet, or an
 * older version didn't have, is as in `defaults`.
 */
export const storedOptions = <Options extends object>(table: string, column: string, defaults: Options) => ({
  read(db: Database, orgId: string): Options {
    const stored = db.prepare<[string], string>(`SELECT ${column} FROM ${table} WHERE org_id = ?`).pluck().get(orgId);
    return { ...defaults, ...JSON.parse(stored ?? '{}') };
  },
  save(db: Database, orgId: string, options: Partial<Options>): void {
    db.prepare(
      `INSERT INTO ${table} (org_id, ${column}) VALUES (?, ?) ON CONFLICT DO UPDATE SET ${column} = excluded.${column}`,
    ).run(orgId, JSON.stringify(options));
  },
});
