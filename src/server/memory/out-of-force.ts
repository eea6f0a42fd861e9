/** What an agent's conversation was given before, and what became of it since. */
import type { Database } from '../core/database';
import { automationOf } from '../runs/automation-terms';
import { conversationBegan } from '../runs/conversation';
import type { RunRow } from '../runs/run';
import { laterWords } from './later-words';
import { type MemoryRow, memoryById } from './memory';
import type { GivenMemory } from './receipt';
import type { Tag } from './tags';

/** The receipts `r` of the conversation so far, each with the memories `g` that it gave. */
const GIVEN_HERE = `memory_receipts r JOIN receipt_memories g ON g.receipt_id = r.id AND r.org_id = @orgId
  AND r.run_ref = @roomId AND r.chars > 0 AND r.agent_id = @agentId AND r.run_id <> @id AND r.run_kind = 'room'
  AND r.created_at >= @since`;

const paramsOf = ({ id, org_id: orgId, room_id: roomId, agent_id: agentId }: RunRow, since: number) => ({
  id,
  orgId,
  roomId,
  agentId,
  since,
});

/** How many one message names. The next one names the others. */
const MAX_NAMED = 20;

interface ChangedSince {
  /** Out of force, and the agent doesn't know yet. */
  gone: (GivenMemory & { insteadId?: string })[];
  /** What holds instead, or was said on the same thing since. */
  instead: MemoryRow[];
}

/** A memory that was taken back may be learned anew, as when its change is wanted after all. */
const learnedAgain = (db: Database, { org_id, tag, title, updated_at }: MemoryRow): MemoryRow | undefined =>
  db
    .prepare<unknown[], MemoryRow>(
      `SELECT * FROM memories INDEXED BY titled_memories WHERE org_id = ? AND title = ? AND status = 'active'
         AND tag = ? AND created_at >= ? ORDER BY seq DESC LIMIT 1`,
    )
    .get(org_id, title, tag, updated_at);

/**
 * What the run's conversation was given that doesn't hold any more, or not in those words. Of documents that Supermemory
 * has from elsewhere nobody here knows that.
 */
export function changedSince(db: Database, run: RunRow, tags: Tag[]): ChangedSince {
  const changed: ChangedSince = { gone: [], instead: [] };
  if (run.origin !== 'room' || automationOf(run)?.isApart) return changed;
  const here = paramsOf(run, conversationBegan(db, run));
  const given = db
    .prepare<unknown[], GivenMemory & { givenAt: number; isKnown: number }>(
      `SELECT g.memory_id AS id, g.tag, g.title, max(r.created_at) AS givenAt,
         EXISTS (SELECT 1 FROM runs WHERE id = g.gone_told_by AND id <> @id AND state = 'done') AS isKnown
       FROM ${GIVEN_HERE} LEFT JOIN memories m ON m.id = g.memory_id
       WHERE (m.status IS NOT 'active' OR m.revised_at > r.created_at) AND g.memory_id GLOB 'mem_*'
       GROUP BY g.memory_id ORDER BY givenAt DESC`,
    )
    .all(here);
  const isGivenSince = (memoryId: string, time: number | null) =>
    db
      .prepare(`SELECT 1 FROM ${GIVEN_HERE} WHERE g.memory_id = @memoryId AND r.created_at >= @time`)
      .get({ ...here, memoryId, time }) !== undefined;
  for (const { givenAt, isKnown, ...memory } of given) {
    const row = memoryById(db, memory.id);
    if (row?.status === 'active') {
      if (!isGivenSince(row.id, row.revised_at)) changed.instead.push(row);
      continue;
    }
    const again = row && learnedAgain(db, row);
    if (again) {
      if (!isGivenSince(again.id, again.created_at)) changed.instead.push(again);
      continue;
    }
    const successor = memoryById(db, row?.superseded_by_id ?? '');
    const holds = successor?.status === 'active' ? successor : undefined;
    // One that was moved to another scope is as true as before.
    if (isKnown || holds?.promoted_from_id === memory.id) continue;
    changed.gone.push({ ...memory, insteadId: holds?.id });
    if (holds) changed.instead.push(holds);
    if (changed.gone.length === MAX_NAMED) break;
  }
  const inForce = db
    .prepare<[object], string>(
      `SELECT DISTINCT m.id FROM ${GIVEN_HERE} JOIN memories m ON m.id = g.memory_id AND m.status = 'active'`,
    )
    .pluck()
    .all(here);
  const later = [...laterWords(db, inForce, tags).values()].flat();
  changed.instead.push(...later.filter(({ id }) => !isGivenSince(id, 0)));
  return changed;
}

/** Notes that the run's prompt says so. Should the run fail, the next one says it again. */
export function noteGoneTold(db: Database, run: RunRow, gone: GivenMemory[]): void {
  if (gone.length === 0) return;
  db.prepare(
    `UPDATE receipt_memories SET gone_told_by = @id WHERE rowid IN (SELECT g.rowid FROM ${GIVEN_HERE}
         WHERE g.memory_id IN (SELECT value FROM json_each(@ids)))`,
  ).run({ ...paramsOf(run, conversationBegan(db, run)), ids: JSON.stringify(gone.map(({ id }) => id)) });
}
