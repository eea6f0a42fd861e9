import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import type { ServerContext } from '../core/app';
import { type Database, isStoreDown } from '../core/database';
import { writeInSpells } from '../core/keep-log-short';
import { perServer } from '../core/per-server';
import { afterCommit, transaction } from '../core/transaction';
import { returnSpace } from './old-rows';

/**
 * What only the rows above them lead to, and what years of work pile up. It goes bit by bit after its workspace, so that
 * nobody else waits; every other table loses its rows at once.
 */
const HISTORY = new Set([
  ...['approvals', 'artifact_versions', 'captured_messages', 'messages', 'runs', 'space_posts', 'terminal_syncs'],
  ...['ask_log', 'ask_messages', 'direct_messages', 'doc_versions', 'skill_revisions', 'usage'],
  ...['memories', 'memory_audit', 'memory_receipts', 'integration_audit'],
  ...['indexed_issues', 'issue_events', 'jobs', 'swarm_artifacts', 'swarm_events', 'swarm_posts'],
  ...['automation_activity', 'automation_runs'],
]);

/**
 * What is much in a large workspace, and neither gives anybody a right nor does anything once the rows above it are gone.
 * It goes in the turns after that, and at the latest before a server that starts lets anybody in.
 */
const goesSoon = (above: string, table: string) =>
  table === 'issues' || (above === 'rooms' && table !== 'room_invites');

/** The files below this folder of the data stand in the same list as the rows. */
const FILES = 'files';
/** Whose rows may have a folder of their own there, with their id as its name. */
const WITH_FILES = new Set(['rooms', 'issues']);

const ROWS_AT_ONCE = 20;
/** Of the rows that go soon, and of those that were above them. */
const SOON_AT_ONCE = 200;
const CUT_OFF_AT_ONCE = 50;

interface Link {
  table: string;
  from: string;
  to: string;
}

type Links = Map<string, Link[]>;

const known = new WeakMap<Database, Links>();

/** For each table those whose rows go with its own. */
function linksIn(db: Database): Links {
  const links: Links = known.get(db) ?? new Map();
  if (known.has(db)) return links;
  for (const { owner, ...link } of db
    .prepare<[], Link & { owner: string }>(
      `SELECT f."table" AS owner, t.name AS "table", f."from", f."to"
       FROM pragma_table_list t, pragma_foreign_key_list(t.name) f
       WHERE t.schema = 'main' AND f.on_delete = 'CASCADE'`,
    )
    .all()) {
    links.set(owner, [...(links.get(owner) ?? []), link]);
  }
  // Without a foreign key, since other things have messages, too.
  links.get('rooms')?.unshift({ table: 'messages', from: 'room_id', to: 'id' });
  known.set(db, links);
  return links;
}

const INSERT = 'INSERT INTO leftovers (place, field, value)';

/**
 * Has the rows that hold one of `values` in a field go in the background. Whether there are any is found out there, too:
 * looking in thousands of places takes as long as removing small things.
 */
export function clearLater(db: Database, table: string, field: string, values: string[]): void {
  db.prepare(`${INSERT} SELECT ?, ?, value FROM json_each(?)`).run(table, field, JSON.stringify(values));
}

/** The same for folders and files below `files` in the data folder. */
export const clearFilesLater = (db: Database, paths: string[]) =>
  db.prepare(`${INSERT} SELECT '${FILES}', '', value FROM json_each(?)`).run(JSON.stringify(paths));

/** Stands before the table whose rows have gone while their history is still there. */
const BELOW = 'below ';

/**
 * Removes rows of `table` with those of the tables below, and notes where what goes later hangs. `of` is the value that
 * `rows` asks for. Answers how many of its own have gone.
 */
function removeRows(db: Database, table: string, rows: string, of: string): number {
  const links = linksIn(db).get(table) ?? [];
  const goesLater = (below: string) => HISTORY.has(below) || goesSoon(table, below);
  for (const field of new Set(links.filter((link) => goesLater(link.table)).map(({ to }) => to))) {
    db.prepare(
      `INSERT INTO cut_off (place, field, value) SELECT '${table}', '${field}', "${field}" ${rows} AND "${field}" IS NOT NULL`,
    ).run(of);
  }
  for (const { table: below, from, to } of links) {
    if (!goesLater(below)) removeRows(db, below, `FROM "${below}" WHERE "${from}" IN (SELECT "${to}" ${rows})`, of);
  }
  return db.prepare(`DELETE ${rows}`).run(of).changes;
}

/** A transaction in which no row takes others along: each would take its whole history. */
function withoutCascades(ctx: ServerContext, work: () => void): void {
  ctx.db.pragma('foreign_keys = OFF');
  try {
    transaction(ctx, work);
  } finally {
    ctx.db.pragma('foreign_keys = ON');
  }
}

function removeWorkspace(ctx: ServerContext, orgId: string): void {
  const { db } = ctx;
  withoutCascades(ctx, () => {
    db.prepare('DELETE FROM pictures WHERE id = (SELECT picture_id FROM orgs WHERE id = ?)').run(orgId);
    removeRows(db, 'orgs', 'FROM orgs WHERE id = ?', orgId);
    db.prepare("DELETE FROM leftovers WHERE place = 'orgs' AND value = ?").run(orgId);
  });
}

/** Removes some of what goes soon, and leaves what remains below the same rows to the sweep. False once all is done. */
export function removeCutOff(ctx: ServerContext): boolean {
  const { db } = ctx;
  const above = db
    .prepare<[], Leftover>(
      `SELECT * FROM cut_off WHERE (place, field) = (SELECT place, field FROM cut_off ORDER BY seq LIMIT 1)
       ORDER BY seq LIMIT ${CUT_OFF_AT_ONCE}`,
    )
    .all();
  const [first] = above;
  if (!first) return false;
  const { place, field } = first;
  const [values, seqs] = [above.map(({ value }) => value), JSON.stringify(above.map(({ seq }) => seq))];
  const links = (linksIn(db).get(place) ?? []).filter(({ to }) => to === field);
  withoutCascades(ctx, () => {
    for (const { table, from } of links) {
      if (HISTORY.has(table) || !goesSoon(place, table)) continue;
      const some = someRows(db, table, `"${from}" IN (SELECT value FROM json_each(?))`, SOON_AT_ONCE);
      if (removeRows(db, table, `FROM "${table}" WHERE ${some}`, JSON.stringify(values)) === SOON_AT_ONCE) return;
    }
    if (links.some(({ table }) => HISTORY.has(table))) clearLater(db, `${BELOW}${place}`, field, values);
    if (WITH_FILES.has(place)) clearFilesLater(db, values);
    db.prepare('DELETE FROM cut_off WHERE seq IN (SELECT value FROM json_each(?))').run(seqs);
  });
  return true;
}

/** Removes what is marked as ended, also after a server that was killed in between. */
export function removeEndedWorkspaces(ctx: ServerContext): void {
  const ended = ctx.db.prepare<[], string>("SELECT value FROM leftovers WHERE place = 'orgs'").pluck().all();
  for (const orgId of ended) removeWorkspace(ctx, orgId);
}

/** Runs `end`, which stops all that goes on there, and removes the workspace. Its history goes in the background. */
export function endWorkspace(ctx: ServerContext, orgId: string, end: () => void): void {
  let failure: unknown;
  transaction(ctx, () => {
    // Before whatever else follows the commit, which is to find it gone.
    afterCommit(ctx, () => {
      try {
        removeEndedWorkspaces(ctx);
      } catch (error) {
        failure = error;
      }
      void clearLeftovers(ctx);
    });
    end();
    ctx.db.prepare(`${INSERT} VALUES ('orgs', 'id', ?)`).run(orgId);
  });
  if (failure) throw failure;
}

interface Leftover {
  seq: number;
  place: string;
  field: string;
  value: string;
}

/** The condition for at most so many of a table's rows for which `which` holds. */
function someRows(db: Database, table: string, which: string, max: number): string {
  const key =
    db
      .prepare<[string], string | null>(
        `SELECT group_concat('"' || c.name || '"') FROM pragma_table_list(?) t, pragma_table_info(t.name) c
       WHERE t.wr = 1 AND c.pk > 0`,
      )
      .pluck()
      .get(table) ?? 'rowid';
  return `(${key}) IN (SELECT ${key} FROM "${table}" WHERE ${which} LIMIT ${max})`;
}

/** Whether there may be more. */
function removeSome(db: Database, { place, field, value }: Omit<Leftover, 'seq'>): boolean {
  if (place.startsWith(BELOW)) {
    const links = linksIn(db).get(place.slice(BELOW.length)) ?? [];
    return links.some(
      ({ table, from, to }) =>
        HISTORY.has(table) && to === field && removeSome(db, { place: table, field: from, value }),
    );
  }
  const some = someRows(db, place, `"${field}" = ?`, ROWS_AT_ONCE);
  return transaction({ db }, () => {
    // What a run has written stands under the id of its place, which may have left no other trace.
    if (place === 'runs') {
      const places = db
        .prepare<[string], string>(
          `SELECT DISTINCT room_id FROM runs r WHERE ${some} AND EXISTS (SELECT 1 FROM messages WHERE room_id = r.room_id)`,
        )
        .pluck()
        .all(value);
      clearLater(db, 'messages', 'room_id', places);
    }
    return db.prepare(`DELETE FROM "${place}" WHERE ${some}`).run(value).changes === ROWS_AT_ONCE;
  });
}

const sweeps = perServer((ctx) => {
  const sweep: { isRunning: boolean; retry?: NodeJS.Timeout } = { isRunning: false };
  ctx.onClose(() => clearTimeout(sweep.retry));
  return sweep;
});
const RETRY_MS = 10 * 60_000;

/** Goes through the list until it is empty, and gives the space back. What can't be removed now is tried again later. */
export async function clearLeftovers(ctx: ServerContext): Promise<void> {
  const { db, config } = ctx;
  const sweep = sweeps(ctx);
  if (sweep.isRunning) return;
  sweep.isRunning = true;
  let after = 0;
  function tryLater(error: unknown): void {
    if (!ctx.isOpen()) return;
    console.error('[server] what a deleted workspace left', error);
    clearTimeout(sweep.retry);
    sweep.retry = setTimeout(clearLeftovers, RETRY_MS, ctx).unref();
  }
  const next = db.prepare<[number], Leftover>(
    "SELECT * FROM leftovers WHERE seq > ? AND place <> 'orgs' ORDER BY seq LIMIT 1",
  );
  async function clearSome(): Promise<boolean> {
    const left = next.get(after);
    if (!left) return false;
    try {
      if (left.place === FILES) await rm(join(config.dataDir, FILES, left.value), { recursive: true, force: true });
      else if (removeSome(db, left)) return true;
      if (ctx.isOpen()) db.prepare('DELETE FROM leftovers WHERE seq = ?').run(left.seq);
    } catch (error) {
      if (isStoreDown(error)) throw error;
      tryLater(error);
      after = left.seq;
    }
    return true;
  }
  try {
    removeEndedWorkspaces(ctx);
    await writeInSpells(db, async () => {
      if (!ctx.isOpen()) return false;
      // What is deleted meanwhile comes before the space.
      return removeCutOff(ctx) || (await clearSome()) || (ctx.isOpen() && returnSpace(ctx));
    });
  } catch (error) {
    tryLater(error);
  } finally {
    sweep.isRunning = false;
  }
}
