import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import type { ServerContext } from '../core/app';
import type { Database } from '../core/database';
import { inSpells } from '../core/in-spells';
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

/** The files below this folder of the data stand in the same list as the rows. */
const FILES = 'files';

const ROWS_AT_ONCE = 20;

interface Link {
  table: string;
  from: string;
  to: string;
}

type Links = Map<string, Link[]>;

/** For each table those whose rows go with its own. */
function readLinks(db: Database): Links {
  const links: Links = new Map();
  for (const { owner, ...link } of db
    .prepare<[], Link & { owner: string }>(
      `SELECT f."table" AS owner, t.name AS "table", f."from", f."to"
       FROM pragma_table_list t, pragma_foreign_key_list(t.name) f
       WHERE t.schema = 'main' AND f.on_delete = 'CASCADE'`,
    )
    .all()) {
    links.set(owner, [...(links.get(owner) ?? []), link]);
  }
  return links;
}

const INSERT = 'INSERT INTO leftovers (place, field, value)';

/** Has the rows that hold one of `values` in a field go in the background. */
export function clearLater(db: Database, table: string, field: string, values: string[]): void {
  db.prepare(
    `${INSERT} SELECT ?, ?, owner.value FROM json_each(?) owner
     WHERE EXISTS (SELECT 1 FROM "${table}" WHERE "${field}" = owner.value)`,
  ).run(table, field, JSON.stringify(values));
}

/** The same for folders and files below `files` in the data folder. */
export const clearFilesLater = (db: Database, paths: string[]) =>
  db.prepare(`${INSERT} SELECT '${FILES}', '', value FROM json_each(?)`).run(JSON.stringify(paths));

/** `owners` selects the rows above by the field that the link names. */
function removeBelow(db: Database, links: Links, { table, from }: Link, owners: string, orgId: string): void {
  if (HISTORY.has(table)) {
    db.prepare(
      `${INSERT} SELECT '${table}', '${from}', owner.id FROM (${owners}) owner
       WHERE EXISTS (SELECT 1 FROM "${table}" WHERE "${from}" = owner.id)`,
    ).run(orgId);
    return;
  }
  const rows = `FROM "${table}" WHERE "${from}" IN (${owners})`;
  for (const link of links.get(table) ?? []) {
    removeBelow(db, links, link, `SELECT "${link.to}" AS id ${rows}`, orgId);
  }
  db.prepare(`DELETE ${rows}`).run(orgId);
}

function removeWorkspace(ctx: ServerContext, orgId: string): void {
  const { db } = ctx;
  // Else each row would take its whole history along.
  db.pragma('foreign_keys = OFF');
  try {
    transaction(ctx, () => {
      const links = readLinks(db);
      for (const link of links.get('orgs')!) removeBelow(db, links, link, 'SELECT ? AS id', orgId);
      db.prepare('DELETE FROM pictures WHERE id = (SELECT picture_id FROM orgs WHERE id = ?)').run(orgId);
      db.prepare('DELETE FROM orgs WHERE id = ?').run(orgId);
      db.prepare("DELETE FROM leftovers WHERE place = 'orgs' AND value = ?").run(orgId);
    });
  } finally {
    db.pragma('foreign_keys = ON');
  }
}

/** Removes what is marked as ended, also after a server that was killed in between. */
export function removeEndedWorkspaces(ctx: ServerContext): void {
  const ended = ctx.db.prepare<[], string>("SELECT value FROM leftovers WHERE place = 'orgs'").pluck().all();
  for (const orgId of ended) removeWorkspace(ctx, orgId);
}

/** Runs `end`, which stops all that goes on there, and removes the workspace. Its history goes in the background. */
export function endWorkspace(ctx: ServerContext, orgId: string, end: () => void): void {
  transaction(ctx, () => {
    // Before whatever else follows the commit, which is to find it gone.
    afterCommit(ctx, () => {
      removeEndedWorkspaces(ctx);
      void clearLeftovers(ctx);
    });
    end();
    ctx.db.prepare(`${INSERT} VALUES ('orgs', 'id', ?)`).run(orgId);
  });
}

interface Leftover {
  seq: number;
  place: string;
  field: string;
  value: string;
}

/** Whether there was anything to remove. */
function removeSome(db: Database, { place, field, value }: Leftover): boolean {
  const key =
    db
      .prepare<[string], string | null>(
        `SELECT group_concat('"' || c.name || '"') FROM pragma_table_list(?) t, pragma_table_info(t.name) c
       WHERE t.wr = 1 AND c.pk > 0`,
      )
      .pluck()
      .get(place) ?? 'rowid';
  return (
    db
      .prepare(
        `DELETE FROM "${place}" WHERE (${key}) IN (
           SELECT ${key} FROM "${place}" WHERE "${field}" = ? LIMIT ${ROWS_AT_ONCE})`,
      )
      .run(value).changes > 0
  );
}

const sweeps = perServer(() => ({ isRunning: false, isClosed: false }));

/** Goes through the list until it is empty. What can't be removed now is tried again at the next start. */
export async function clearLeftovers(ctx: ServerContext): Promise<void> {
  const { db, config } = ctx;
  const sweep = sweeps(ctx);
  if (sweep.isRunning) return;
  sweep.isRunning = true;
  let after = 0;
  const next = db.prepare<[number], Leftover>(
    "SELECT * FROM leftovers WHERE seq > ? AND place <> 'orgs' ORDER BY seq LIMIT 1",
  );
  const clearSome = async () => {
    const left = sweep.isClosed ? undefined : next.get(after);
    if (!left) return false;
    try {
      if (left.place === FILES) await rm(join(config.dataDir, FILES, left.value), { recursive: true, force: true });
      else if (removeSome(db, left)) return true;
      if (!sweep.isClosed) db.prepare('DELETE FROM leftovers WHERE seq = ?').run(left.seq);
    } catch (error) {
      console.error('[server] what a deleted workspace left', error);
      after = left.seq;
    }
    return true;
  };
  try {
    await inSpells(clearSome);
    await inSpells(() => !sweep.isClosed && returnSpace(ctx));
  } finally {
    sweep.isRunning = false;
  }
}

export const stopClearing = (ctx: ServerContext) => {
  sweeps(ctx).isClosed = true;
};
