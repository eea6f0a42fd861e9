import { type HeldCall, toolHub } from '../agent-tools/hub';
import { callerOf } from '../agent-tools/tools';
import type { ServerContext } from '../core/app';
import type { Database } from '../core/database';
import { settleNotices } from '../notices/notify';
import { runById } from '../runs/run';
import type { AutomationRunRow } from './run';

/** Stands in the transcript in place of the call's answer. */
export const HELD = 'Held for a person’s approval.';

/** A call that a run wanted to make, kept for a person to decide about. */
export interface ApprovalRow extends HeldCall {
  id: string;
  run_id: string;
  is_pending: number;
  created_at: number;
  expires_at: number;
  args: string;
}

export const approvalById = (db: Database, id: string) =>
  db.prepare<[string], ApprovalRow>('SELECT * FROM automation_approvals WHERE id = ?').get(id);

export const pendingApprovals = (db: Database, where: string, value: string | number): ApprovalRow[] =>
  db.prepare<unknown[], ApprovalRow>(`SELECT * FROM automation_approvals WHERE is_pending = 1 AND ${where}`).all(value);

export const pendingApprovalOf = (db: Database, runId: string) => pendingApprovals(db, 'run_id = ?', runId).at(0);

/** As whom the run's newest agent run called. */
export const callerOfRun = (db: Database, run: AutomationRunRow) => callerOf(runById(db, run.turn_id!)!);

export function closeApproval(ctx: ServerContext, id: string): void {
  ctx.db.prepare('UPDATE automation_approvals SET is_pending = 0 WHERE id = ?').run(id);
  settleNotices(ctx, id);
}

/** The call that the run waits with, if it does, will never be made. */
export function dropApproval(ctx: ServerContext, run: AutomationRunRow, why: string): void {
  const approval = pendingApprovalOf(ctx.db, run.id);
  if (!approval) return;
  closeApproval(ctx, approval.id);
  toolHub(ctx).onDiscard(callerOfRun(ctx.db, run), approval, why);
}
