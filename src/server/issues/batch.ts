import type { OrchestrationBatch, OrchestrationBatchItem } from '../../common/issues';
import type { Person } from '../core/app';
import type { Database } from '../core/database';
import { conflict } from '../core/failure';
import { jsonRecord } from '../core/json-record';
import { requireRoomRole, roomAccess } from '../rooms/room';
import { roleIn, workspaceOf } from '../workspaces/workspace-of';
import { pickupSettings } from './settings';

/** What one run or one import makes. It is stored with its first item. */
export interface Batch {
  id: string;
  org_id: string;
  room_id: string | null;
  title: string;
}

type NewItem = Omit<OrchestrationBatchItem, 'id'>;

const MAX_BATCHES = 20;

const ITEM = jsonRecord<OrchestrationBatchItem>({
  id: 'CAST(id AS TEXT)',
  issueId: 'issue_id',
  externalIdentifier: 'identifier',
  title: 'title',
  outcome: 'outcome',
});

export function addBatchItem(db: Database, batch: Batch, item: NewItem): number {
  db.prepare(
    'INSERT OR IGNORE INTO issue_batches (id, org_id, room_id, title) VALUES (@id, @org_id, @room_id, @title)',
  ).run(batch);
  const { lastInsertRowid } = db
    .prepare('INSERT INTO issue_batch_items (batch_id, issue_id, identifier, title, outcome) VALUES (?, ?, ?, ?, ?)')
    .run(batch.id, item.issueId ?? null, item.externalIdentifier ?? null, item.title, item.outcome);
  return Number(lastInsertRowid);
}

export const setItemAgent = (db: Database, itemId: number, agent: { id: string; label: string }) =>
  db.prepare('UPDATE issue_batch_items SET agent_id = ?, title = ? WHERE id = ?').run(agent.id, agent.label, itemId);

export const failItem = (db: Database, itemId: number) =>
  db.prepare("UPDATE issue_batch_items SET outcome = 'failed' WHERE id = ?").run(itemId);

/** Whether another agent started this one. */
export const isSpawnedAgent = (db: Database, agentId: string): boolean =>
  db.prepare('SELECT 1 FROM issue_batch_items WHERE agent_id = ?').get(agentId) !== undefined;

/** To be asked in the same turn of the loop that adds the item: agents call tools side by side. */
export function requireRoomInBatch(db: Database, batch: Batch): void {
  const { maxSpawnPerBatch: max } = pickupSettings(db, batch.org_id);
  const made = db
    .prepare<[string], number>(
      "SELECT count(*) FROM issue_batch_items WHERE batch_id = ? AND outcome IN ('created', 'spawned')",
    )
    .pluck()
    .get(batch.id)!;
  if (made >= max) throw conflict(`This workspace allows no more than ${max} in one go.`);
}

/** The newest batches of a room, or of the workspace as far as the person may see them. */
export function batchesFor(
  db: Database,
  person: Person,
  scope: { orgId?: string | null; roomId?: string },
): OrchestrationBatch[] {
  const workspace = workspaceOf(db, person, scope.orgId);
  const room = scope.roomId ? requireRoomRole(db, person, scope.roomId, 'read').room : null;
  const orgId = room?.org_id ?? workspace.id;
  // A room's guests don't see the workspace's issues.
  if (!roleIn(db, orgId, person.id)) return [];
  const items = db.prepare<[string], string>(`SELECT ${ITEM} FROM issue_batch_items WHERE batch_id = ? ORDER BY id`);
  return db
    .prepare<[object], Batch>(
      `SELECT * FROM issue_batches WHERE org_id = @orgId ${room ? 'AND room_id = @roomId' : ''}
       ORDER BY rowid DESC LIMIT ${MAX_BATCHES}`,
    )
    .all({ orgId, roomId: room?.id })
    .filter(({ room_id }) => room || !room_id || roomAccess(db, person, room_id))
    .map(({ id, title }) => ({
      id,
      title,
      items: items
        .pluck()
        .all(id)
        .map((item) => JSON.parse(item)),
    }));
}
