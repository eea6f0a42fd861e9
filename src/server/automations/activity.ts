import type { Database } from '../core/database';

const MAX_KEPT = 100;

export type ActivityKind =
  | 'created'
  | 'updated'
  | 'paused'
  | 'resumed'
  | `trigger_${'added' | 'updated' | 'removed' | 'fired' | 'failed' | 'missed'}`
  | `run_${'queued' | 'started' | 'waiting' | 'completed' | 'failed' | 'cancelled' | 'skipped' | 'files_added'}`
  | `approval_${'requested' | 'approved' | 'denied' | 'expired'}`
  | 'delivery_failed';

export interface ActivityRow {
  seq: number;
  kind: ActivityKind;
  message: string | null;
  run_id: string | null;
  created_at: number;
  /** Of its run. */
  room_id: string | null;
}

export function addActivity(db: Database, automationId: string, kind: ActivityKind, message?: string, runId?: string) {
  db.prepare(
    'INSERT INTO automation_activity (automation_id, kind, message, run_id, created_at) VALUES (?, ?, ?, ?, ?)',
  ).run(automationId, kind, message ?? null, runId ?? null, Date.now());
  db.prepare(
    `DELETE FROM automation_activity WHERE automation_id = @id AND seq <= (
       SELECT seq FROM automation_activity WHERE automation_id = @id ORDER BY seq DESC LIMIT 1 OFFSET ${MAX_KEPT})`,
  ).run({ id: automationId });
}

/** Newest first. */
export const activityOf = (db: Database, automationId: string, limit = MAX_KEPT) =>
  db
    .prepare<unknown[], ActivityRow>(
      `SELECT a.*, r.room_id FROM automation_activity a LEFT JOIN automation_runs r ON r.id = a.run_id
       WHERE a.automation_id = ? ORDER BY a.seq DESC LIMIT ?`,
    )
    .all(automationId, limit);
