import type { ServerContext } from '../core/app';
import type { Database } from '../core/database';
import { inSpells } from '../core/in-spells';
import { perServer } from '../core/per-server';
import { transaction } from '../core/transaction';

/** What nobody misses of a table's old rows, which it has in the order of time. */
interface OldRows {
  table: string;
  /** The column that holds a row's age. It has to be small enough that reading it costs nothing. */
  at: string;
  /** Statements on the rows after `@from` up to `@upto`, by their number. */
  changes: string[];
}

/** Filled by the features whose tables grow. */
export const oldRows = perServer<OldRows[]>(() => []);

const OLD_MS = 180 * 24 * 60 * 60_000;
const EVERY_MS = 6 * 60 * 60_000;
const ROWS_AT_ONCE = 20;
/** Of the file, which have some 4 KB each. */
const PAGES_AT_ONCE = 50;

/** Whether there may be more. How far it has come is stored, so that no row is ever looked at twice. */
function clearSome(ctx: ServerContext, { table, at, changes }: OldRows, now: number): boolean {
  const { db } = ctx;
  // The numbers of removed rows are given out again.
  const from =
    db
      .prepare<[string], number | null>(
        `SELECT min(upto, (SELECT max(rowid) FROM "${table}")) FROM old_rows WHERE place = ?`,
      )
      .pluck()
      .get(table) ?? 0;
  const next = db
    .prepare<[number], { upto: number | null; at: number }>(
      `SELECT max(rowid) AS upto, max("${at}") AS at FROM (
         SELECT rowid, "${at}" FROM "${table}" WHERE rowid > ? ORDER BY rowid LIMIT ${ROWS_AT_ONCE})`,
    )
    .get(from)!;
  const { upto } = next;
  if (upto === null || next.at > now - OLD_MS) return false;
  transaction(ctx, () => {
    for (const change of changes) db.prepare(change).run({ from, upto });
    db.prepare('INSERT OR REPLACE INTO old_rows (place, upto) VALUES (?, ?)').run(table, upto);
  });
  return true;
}

const count = (db: Database, pragma: string) => Number(db.pragma(pragma, { simple: true }));

/** Gives some of what was freed back to the disk. Only a file that was made for it can do that. */
export function returnSpace({ db }: ServerContext): boolean {
  if (count(db, 'auto_vacuum') !== 2 || count(db, 'freelist_count') === 0) return false;
  db.pragma(`incremental_vacuum(${PAGES_AT_ONCE})`);
  return true;
}

/** Also called with a later time, as after half a year. */
export async function clearOldRows(ctx: ServerContext, isClosed: () => boolean, now = Date.now()): Promise<void> {
  for (const rows of oldRows(ctx)) await inSpells(() => !isClosed() && clearSome(ctx, rows, now));
  await inSpells(() => !isClosed() && returnSpace(ctx));
}

/** Some minutes after the start, which has enough to do, and then every few hours. */
export function keepClearing(ctx: ServerContext): void {
  let isClosed = false;
  let timer: ReturnType<typeof setTimeout>;
  const clearIn = (ms: number) => {
    timer = setTimeout(() => {
      clearOldRows(ctx, () => isClosed)
        .catch((error) => console.error('[server] old rows', error))
        .finally(() => !isClosed && clearIn(EVERY_MS));
    }, ms);
    timer.unref();
  };
  ctx.events.on('listening', () => clearIn(5 * 60_000));
  ctx.onClose(() => {
    isClosed = true;
    clearTimeout(timer);
  });
}
