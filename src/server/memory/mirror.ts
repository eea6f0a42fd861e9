/** Keeps Supermemory's copies in step with our store, which stays the record. */

import { z } from 'zod';
import type { ServerContext } from '../core/app';
import { Failure } from '../core/failure';
import { insertRow } from '../core/insert-row';
import { perServer } from '../core/per-server';
import { afterCommit, transaction } from '../core/transaction';
import { updateRow } from '../core/update-row';
import { broadcastMemory } from './broadcast';
import { type MemoryRow, memoryById } from './memory';
import { isPrivate, mayLeave } from './reader';
import { optionsOf, raiseEpoch, supermemoryKey } from './settings';
import { callSupermemory, type SupermemoryAccount, SupermemoryRefusal, supermemoryPatience } from './supermemory';
import type { Tag } from './tags';
import { workQueue } from './work-queue';

interface MirrorRow {
  id: string;
  org_id: string;
  tag: Tag;
  version: number;
  sent_version: number;
  status: string;
  resends: number;
  due_at: number;
}

const MAX_RESENDS = 3;
const STATES = ['unknown', 'queued', 'extracting', 'chunking', 'embedding', 'indexing', 'done', 'failed'] as const;
const state = z.enum(STATES).catch('unknown');

/** Until when each workspace's calls rest after a failure. */
const pauses = perServer(() => new Map<string, number>());

/** Has the queue look for work. */
export const wakeMirror = perServer((ctx) => workQueue(ctx, nextDue, step));

function nextDue(ctx: ServerContext): MirrorRow | undefined {
  return ctx.db
    .prepare<[], MirrorRow>(
      `SELECT o.* FROM memory_settings s JOIN memory_mirror o ON o.id = (SELECT id FROM memory_mirror
         WHERE org_id = s.org_id AND due_at IS NOT NULL ORDER BY due_at LIMIT 1) WHERE s.supermemory_key IS NOT NULL`,
    )
    .all()
    .map((copy) => ({ ...copy, due_at: Math.max(copy.due_at, pauses(ctx).get(copy.org_id) ?? 0) }))
    .sort((a, b) => a.due_at - b.due_at)[0];
}

/** After a change of a memory. Copies are followed without a key too, since the key may come back. */
export function queueMirror(ctx: ServerContext, row: Pick<MemoryRow, 'id' | 'org_id' | 'tag' | 'status'>): void {
  const { db } = ctx;
  // An archived one stays there; its hits don't count.
  if (row.status === 'archived') return;
  const { changes } = db
    .prepare("UPDATE memory_mirror SET version = version + 1, status = 'queued', resends = 0, due_at = ? WHERE id = ?")
    .run(Date.now(), row.id);
  if (!supermemoryKey(ctx, row.org_id)) return;
  if (changes === 0 && row.status === 'active' && mayLeave(db, memoryById(db, row.id)!)) {
    insertRow(db, 'memory_mirror', { id: row.id, org_id: row.org_id, tag: row.tag, due_at: Date.now() });
  }
  afterCommit(ctx, wakeMirror(ctx));
}

/** Looks at every memory of the workspace or of one scope anew: there is another key, or a room's visibility changed. */
export function mirrorAnew(ctx: ServerContext, orgId: string, onlyTag?: Tag): void {
  const { db } = ctx;
  const params = { orgId, tag: onlyTag ?? null, now: Date.now() };
  const inScope = 'org_id = @orgId AND tag = ifnull(@tag, tag)';
  db.prepare(`UPDATE memory_mirror SET resends = 0, due_at = @now WHERE ${inScope}`).run(params);
  if (!supermemoryKey(ctx, orgId)) return;
  const tags = db.prepare<unknown[], Tag>(`SELECT DISTINCT tag FROM memories WHERE ${inScope}`).pluck().all(params);
  const add = db.prepare(
    `INSERT OR IGNORE INTO memory_mirror (id, org_id, tag, due_at)
     SELECT id, org_id, tag, @now FROM memories WHERE org_id = @orgId AND tag = @tag AND status = 'active'`,
  );
  for (const tag of tags) if (!isPrivate(db, tag)) add.run({ ...params, tag });
  pauses(ctx).delete(orgId);
  afterCommit(ctx, wakeMirror(ctx));
}

/** Asks for the states of the documents that are waited for at once. */
export function pollMirror(ctx: ServerContext, orgId: string): void {
  ctx.db
    .prepare('UPDATE memory_mirror SET due_at = @now WHERE org_id = @orgId AND due_at > @now')
    .run({ orgId, now: Date.now() });
  wakeMirror(ctx)();
}

/** Stores how a call went. If the memory has changed meanwhile, its copy stays due. */
function settle({ db }: ServerContext, copy: MirrorRow, changes: Partial<MirrorRow>, dueAt: number | null): void {
  updateRow(db, 'memory_mirror', copy.id, changes);
  const settled = 'UPDATE memory_mirror SET due_at = @dueAt WHERE id = @id AND version = @version AND due_at = @due_at';
  db.prepare(settled).run({ ...copy, dueAt });
}

/** By workspace, the scopes whose cards still say "indexing" of a document that is done. */
const unannounced = perServer(() => new Map<string, Set<Tag>>());

/** Each announcement has open lists load again, and a new key brings thousands of documents. */
function announceDone(ctx: ServerContext, { org_id: orgId, tag }: MirrorRow): void {
  const waiting = unannounced(ctx).get(orgId);
  if (waiting) return void waiting.add(tag);
  const tags = new Set([tag]);
  unannounced(ctx).set(orgId, tags);
  setTimeout(() => {
    unannounced(ctx).delete(orgId);
    for (const each of tags) broadcastMemory(ctx, orgId, each, 'memory-updated', 'memory-epoch-bumped');
  }, supermemoryPatience(ctx).announceMs).unref();
}

function reached(ctx: ServerContext, copy: MirrorRow, status: string): void {
  transaction(ctx, () => {
    settle(ctx, copy, { status }, status === 'done' ? null : Date.now() + supermemoryPatience(ctx).pollMs);
    if (status !== 'done' || copy.status === 'done') return;
    raiseEpoch(ctx.db, copy.org_id);
    announceDone(ctx, copy);
  });
}

async function step(ctx: ServerContext, { id, org_id: orgId }: MirrorRow): Promise<void> {
  const { db } = ctx;
  const copy = db.prepare<[string], MirrorRow>('SELECT * FROM memory_mirror WHERE id = ?').get(id)!;
  const row = memoryById(db, id);
  const key = supermemoryKey(ctx, orgId);
  try {
    if (!key) throw new Failure(409, 'The key can’t be read.');
    // One whose repository was renamed is sent anew.
    const isWanted = row?.tag === copy.tag && row.status !== 'deleted' && mayLeave(db, row);
    if (!isWanted) await remove(ctx, { orgId, key }, copy);
    else if (row.status === 'archived') settle(ctx, copy, { status: 'done' }, null);
    else if (copy.sent_version < copy.version) await send(ctx, { orgId, key }, copy, row);
    else await check(ctx, { orgId, key }, copy);
  } catch (error) {
    if (!(error instanceof Failure)) throw error;
    const answered = error instanceof SupermemoryRefusal ? error.answered : 500;
    // It will never take this document, and our own store serves it.
    if (answered < 500 && ![401, 402, 403, 408, 409, 429].includes(answered)) return reached(ctx, copy, 'done');
    const retryAt = Date.now() + supermemoryPatience(ctx).pollMs;
    settle(ctx, copy, {}, retryAt);
    if (answered !== 409) pauses(ctx).set(orgId, retryAt);
  }
}

async function send(ctx: ServerContext, account: SupermemoryAccount, copy: MirrorRow, row: MemoryRow): Promise<void> {
  const { id, tag } = row;
  // With the title before it, a text that is only an address isn't fetched.
  const body = { content: `${row.title}\n\n${row.content}`, dreaming: optionsOf(ctx.db, row.org_id).dreamingMode };
  const markSent = (version: number) => updateRow(ctx.db, 'memory_mirror', id, { sent_version: version });
  if (copy.sent_version !== 0) {
    const edited = await callSupermemory(ctx, account, tag, {
      method: 'PATCH',
      path: `/document/${id}`,
      body,
      answer: z.object({}),
    });
    if (!edited) return resend(ctx, copy, { sent_version: 0 });
    markSent(copy.version);
    return reached(ctx, copy, 'queued');
  }
  // Noted first: a second add would append, so after an answer that got lost the state is asked for.
  markSent(copy.version);
  const added = await callSupermemory(ctx, account, tag, {
    method: 'POST',
    path: '/document',
    body: { id, ...body, metadata: { memoryId: id } },
    answer: z.object({ status: state }),
  }).catch((error) => {
    if (error instanceof SupermemoryRefusal) markSent(0);
    throw error;
  });
  reached(ctx, copy, added?.status ?? 'unknown');
}

async function check(ctx: ServerContext, account: SupermemoryAccount, copy: MirrorRow): Promise<void> {
  const answer = z.object({ system: z.object({ status: state }) });
  const found = await callSupermemory(ctx, account, copy.tag, { method: 'GET', path: `/document/${copy.id}`, answer });
  if (!found) resend(ctx, copy, { sent_version: 0 });
  // It is still there, so it is sent as an edit.
  else if (found.system.status === 'failed') resend(ctx, copy, { version: copy.version + 1 });
  else reached(ctx, copy, found.system.status);
}

function resend(ctx: ServerContext, copy: MirrorRow, how: Partial<MirrorRow>): void {
  if (copy.resends >= MAX_RESENDS) reached(ctx, copy, 'done');
  else settle(ctx, copy, { ...how, resends: copy.resends + 1, status: 'queued' }, Date.now());
}

async function remove(ctx: ServerContext, account: SupermemoryAccount, copy: MirrorRow): Promise<void> {
  const answer = z.object({ errors: z.array(z.unknown()).nullish() });
  const body = { ids: [copy.id] };
  const removed =
    copy.sent_version === 0
      ? null
      : await callSupermemory(ctx, account, copy.tag, { method: 'DELETE', path: '/document', body, answer });
  if (removed?.errors?.length && copy.resends < MAX_RESENDS) {
    return settle(ctx, copy, { resends: copy.resends + 1 }, Date.now() + supermemoryPatience(ctx).pollMs);
  }
  ctx.db.prepare('DELETE FROM memory_mirror WHERE id = ?').run(copy.id);
  // Its room may have been opened to the team again meanwhile.
  const row = memoryById(ctx.db, copy.id);
  if (row) queueMirror(ctx, row);
}
