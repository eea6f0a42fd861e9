import type { ServerContext } from '../core/app';
import type { Database } from '../core/database';
import { writeInSpells } from '../core/keep-log-short';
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

/** How far a pass through a table has come. */
interface Pass {
  upto: number;
  /** Also behind rows that aren't old: while the server's clock was wrong, some may have got a time in the future. */
  isWhole: boolean;
  hasYoung: boolean;
}

function beginPass(db: Database, table: string, isWhole: boolean): Pass {
  // The numbers of removed rows are given out again.
  const upto = db
    .prepare<[string], number | null>(
      `SELECT min(upto, (SELECT max(rowid) FROM "${table}")) FROM old_rows WHERE place = ?`,
    )
    .pluck()
    .get(table);
  return { upto: upto ?? 0, isWhole, hasYoung: false };
}

/** Whether there may be more. What is stored is where the first row stands that isn't old yet. */
function clearSome(ctx: ServerContext, { table, at, changes }: OldRows, pass: Pass, now: number): boolean {
  const { db } = ctx;
  const next = db
    .prepare<number[], { row: number; isOld: 0 | 1 }>(
      `SELECT rowid AS "row", "${at}" <= ? AS isOld FROM "${table}" WHERE rowid > ? ORDER BY rowid LIMIT ${ROWS_AT_ONCE}`,
    )
    .all(now - OLD_MS, pass.upto);
  const isOld = next[0]?.isOld === 1;
  pass.hasYoung ||= !isOld;
  if (next.length === 0 || (!isOld && !pass.isWhole)) return false;
  const others = next.findIndex((row) => row.isOld !== next[0]!.isOld);
  const upto = next.at(others < 0 ? -1 : others - 1)!.row;
  if (isOld) {
    transaction(ctx, () => {
      for (const change of changes) db.prepare(change).run({ from: pass.upto, upto });
      if (!pass.hasYoung) db.prepare('INSERT OR REPLACE INTO old_rows (place, upto) VALUES (?, ?)').run(table, upto);
    });
  }
  pass.upto = upto;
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
export async function clearOldRows(ctx: ServerContext, now = Date.now(), isWhole = true): Promise<void> {
  for (const rows of oldRows(ctx)) {
    const pass = beginPass(ctx.db, rows.table, isWhole);
    await writeInSpells(ctx.db, () => ctx.isOpen() && clearSome(ctx, rows, pass, now));
  }
  await writeInSpells(ctx.db, () => ctx.isOpen() && returnSpace(ctx));
}

/** Some minutes after the start, which has enough to do, and then every few hours. */
export function keepClearing(ctx: ServerContext): void {
  let timer: NodeJS.Timeout;
  const clearIn = (ms: number, isFirst = false) => {
    timer = setTimeout(() => {
      clearOldRows(ctx, Date.now(), isFirst)
        .catch((error) => console.error('[server] old rows', error))
        .finally(() => ctx.isOpen() && clearIn(EVERY_MS));
    }, ms).unref();
  };
  ctx.events.on('listening', () => clearIn(5 * 60_000, true));
  ctx.onClose(() => clearTimeout(timer));
}
