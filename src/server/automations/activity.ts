import type { Database } from '../core/database';
import { insertRow } from '../core/insert-row';

/** Of all that isn't a decision. */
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

/** What people decided or changed, which stays for good. */
const DECISIONS: ActivityKind[] = [
  ...(['created', 'updated', 'paused', 'resumed'] as const),
  ...(['trigger_added', 'trigger_updated', 'trigger_removed'] as const),
  ...(['run_queued', 'approval_approved', 'approval_denied'] as const),
];

export interface ActivityRow {
  seq: number;
  kind: ActivityKind;
  message: string | null;
  run_id: string | null;
  created_at: number;
  /** Of its run. */
  room_id: string | null;
}

export function addActivity(
  db: Database,
  automationId: string,
  kind: ActivityKind,
  message?: string,
  runId?: string,
  isDecision = DECISIONS.includes(kind),
) {
  const entry = { automation_id: automationId, kind, message, run_id: runId, created_at: Date.now() };
  insertRow(db, 'automation_activity', { ...entry, is_decision: +isDecision });
  if (isDecision) return;
  db.prepare(
    `DELETE FROM automation_activity WHERE seq = (SELECT seq FROM automation_activity
       WHERE automation_id = ? AND is_decision = 0 ORDER BY seq DESC LIMIT 1 OFFSET ${MAX_KEPT})`,
  ).run(automationId);
}

export const changeActivity = (db: Database, seq: number, message: string) =>
  db.prepare('UPDATE automation_activity SET message = ? WHERE seq = ?').run(message, seq);

const newest = (isDecision: 0 | 1) =>
  `SELECT * FROM (SELECT * FROM automation_activity WHERE automation_id = @automationId AND is_decision = ${isDecision}
     ORDER BY seq DESC LIMIT @limit)`;

/** Newest first, so many of the decisions and so many of all else. */
export const activityOf = (db: Database, automationId: string, limit = MAX_KEPT) =>
  db
    .prepare<[object], ActivityRow>(
      `SELECT a.*, r.room_id FROM (${newest(0)} UNION ALL ${newest(1)}) a LEFT JOIN automation_runs r ON r.id = a.run_id
       ORDER BY a.seq DESC`,
    )
    .all({ automationId, limit });
