import { type BrainAuditEntry, PRIVATE_MEMORY_TITLE } from '../../common/memory';
import type { Database } from '../core/database';
import { DELETED_TITLE } from './memory';
import type { Reader } from './reader';
import { scopeOf, type Tag } from './tags';

/** A person, or with a name alone an agent or a tool. */
export interface Actor {
  id?: string;
  name?: string;
}

export type AuditAction =
  | `memory.${'create' | 'propose' | 'accept' | 'reject' | 'archive' | 'edit' | 'pin' | 'promote'}`
  | `settings.${'update' | 'key_set' | 'key_cleared'}`
  | 'room.auto_memory'
  | 'export'
  | 'migration.legacy';

export function addAudit(
  db: Database,
  orgId: string,
  actor: Actor,
  action: AuditAction,
  { target, tag = 'shared', memoryId }: { target?: string; tag?: Tag; memoryId?: string } = {},
): void {
  const shown = scopeOf(tag) === 'user' ? PRIVATE_MEMORY_TITLE : target;
  db.prepare(
    `INSERT INTO memory_audit (org_id, action, actor_id, actor_name, memory_id, tag, target, created_at)
     VALUES (?, ?, ?, ?, ?, ?, ?, ?)`,
  ).run(orgId, action, actor.id ?? null, actor.name ?? null, memoryId ?? null, tag, shown ?? null, Date.now());
}

export function eraseFromAudit(db: Database, memoryId: string): void {
  db.prepare('UPDATE memory_audit SET target = ? WHERE memory_id = ?').run(DELETED_TITLE, memoryId);
}

/** Whether it was a proposal first. */
export const wasAccepted = (db: Database, memoryId: string): boolean =>
  db.prepare("SELECT 1 FROM memory_audit WHERE memory_id = ? AND action = 'memory.accept'").get(memoryId) !== undefined;

interface AuditRow {
  seq: number;
  action: string;
  actor_id: string | null;
  actor_name: string | null;
  memory_id: string | null;
  tag: Tag;
  target: string | null;
  created_at: number;
}

const PAGE = 500;

/** The newest entries, or those before one. */
export const auditPage = (db: Database, reader: Reader, beforeId?: string): BrainAuditEntry[] =>
  db
    .prepare<unknown[], AuditRow>('SELECT * FROM memory_audit WHERE org_id = ? AND seq < ? ORDER BY seq DESC LIMIT ?')
    .all(reader.orgId, beforeId ? Number(beforeId) : Number.MAX_SAFE_INTEGER, PAGE)
    .map((row) => ({
      id: String(row.seq),
      action: row.action,
      actorName: row.actor_name ?? undefined,
      actorUserId: row.actor_id ?? undefined,
      target: (reader.reads(row.tag) ? row.target : row.memory_id && PRIVATE_MEMORY_TITLE) ?? undefined,
      createdAt: row.created_at,
    }));
