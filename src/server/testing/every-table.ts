import type { Database } from '../core/database';

export type Row = Record<string, unknown>;
/** Rows by table. Tables without any are left out. */
export type Rows = Record<string, Row[]>;

interface Column {
  name: string;
  type: string;
  notnull: number;
  dflt_value: string | null;
  pk: number;
}

const tableList = (db: Database) =>
  (db.pragma('main.table_list') as { name: string; type: string }[]).filter(
    ({ name, type }) => type !== 'shadow' && !name.startsWith('sqlite_'),
  );

/** Whatever the schema has, search indexes too. */
export const tablesOf = (db: Database) => tableList(db).map(({ name }) => name);
export const columnsOf = (db: Database, table: string) => db.pragma(`table_info(${table})`) as Column[];
const referencesOf = (db: Database, table: string) =>
  db.pragma(`foreign_key_list(${table})`) as { from: string; table: string; to: string }[];

/** A search index keeps no text, so its rows say which of `words` find them. */
export function allRows(db: Database, words: string[] = []): Rows {
  const indexed = (table: string) => {
    const finds = db.prepare<[string], number>(`SELECT rowid FROM ${table} WHERE ${table} MATCH ?`).pluck();
    const found = words.map((word) => finds.all(word));
    return db
      .prepare<[], { rowid: number }>(`SELECT rowid FROM ${table}`)
      .all()
      .map(({ rowid }) => ({ rowid, words: words.filter((_, i) => found[i]!.includes(rowid)).join(' ') }));
  };
  const tables = tableList(db).map(({ name, type }): [string, Row[]] => [
    name,
    type === 'virtual' ? indexed(name) : db.prepare<[], Row>(`SELECT * FROM ${name}`).all(),
  ]);
  return filterRows(Object.fromEntries(tables), () => true);
}

export const filterRows = (rows: Rows, keep: (row: Row, table: string) => boolean): Rows =>
  Object.fromEntries(
    Object.entries(rows)
      .map(([table, each]) => [table, each.filter((row) => keep(row, table))] as const)
      .filter(([, each]) => each.length > 0),
  );

export function mentions(row: Row, marks: Iterable<string>): boolean {
  const text = Object.values(row).join('\n');
  return [...marks].some((mark) => text.includes(mark));
}

/** Shorter ids only count within their parent. */
const isUnique = (id: unknown): id is string => typeof id === 'string' && id.length >= 20;

/**
 * The rows that mention one of `marks`, or belong to such a row, however far down. The ids of what is found are added to
 * `marks`, so that a row is still known after its parent has gone.
 */
export function traceRows(db: Database, rows: Rows, marks: Set<string>): Rows {
  const found = new Set<Row>();
  for (let before = -1; before < found.size; ) {
    before = found.size;
    for (const [table, each] of Object.entries(rows)) {
      const references = referencesOf(db, table);
      const hasParent = (row: Row) =>
        references.some(({ table, from, to }) => rows[table]?.some((up) => found.has(up) && up[to] === row[from]));
      for (const row of each) {
        if (found.has(row) || !(mentions(row, marks) || hasParent(row))) continue;
        found.add(row);
        if (isUnique(row.id)) marks.add(row.id);
      }
    }
  }
  return filterRows(rows, (row) => found.has(row));
}

const FAR_OFF = Date.UTC(2200, 0);

/** Adds the least row that the schema takes. It refers to the first of `parents`, and has `given` where that names a column. */
export function insertSample(db: Database, table: string, parents: Rows, given: Row): Row {
  const references = referencesOf(db, table);
  const row: Row = {};
  for (const { name, type, notnull, dflt_value, pk } of columnsOf(db, table)) {
    const parent = references.find(({ from }) => from === name);
    if (name in given) row[name] = given[name];
    else if (parent) row[name] = parents[parent.table]?.[0]?.[parent.to];
    else if ((pk || name === 'id') && type === 'TEXT') row[name] = crypto.randomUUID();
    else if (notnull && dflt_value === null) row[name] = type === 'TEXT' ? '{}' : name.endsWith('_at') ? FAR_OFF : 1;
  }
  const names = Object.keys(row);
  return db
    .prepare<[Row], Row>(`INSERT INTO ${table} (${names}) VALUES (${names.map((name) => `@${name}`)}) RETURNING *`)
    .get(row)!;
}
