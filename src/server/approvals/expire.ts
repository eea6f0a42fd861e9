import type { ServerContext } from '../core/app';
import { type RunRow, runById } from '../runs/run';
import { settle } from './approvals';
import { type ApprovalRow, outsideOf } from './request';

/** Ends the open requests of a run that is over. */
export function expireApprovals(ctx: ServerContext, runId: string): void {
  const open = ctx.db
    .prepare<[string], { id: string }>("SELECT id FROM approvals WHERE run_id = ? AND status = 'pending'")
    .all(runId);
  for (const { id } of open) settle(ctx, id, 'expired');
}

/** Ends the open requests to use a connection, which can't be carried out as they were shown any more. */
export function expireRequestsFor(ctx: ServerContext, connectionId: string, reason: string): void {
  const open = ctx.db
    .prepare<[string], { id: string }>(
      "SELECT id FROM approvals WHERE status = 'pending' AND outside ->> '$.connectionId' = ?",
    )
    .all(connectionId);
  for (const { id } of open) settle(ctx, id, 'expired', { reason });
}

/** Ends a workspace's open requests to use outside tools for which `whyNot` has a reason. */
export function expireWithdrawn(
  ctx: ServerContext,
  orgId: string,
  whyNot: (run: RunRow, toolName: string, connectionId: string) => string | undefined,
): void {
  const open = ctx.db
    .prepare<[string], ApprovalRow>(
      `SELECT a.* FROM approvals a JOIN runs r ON r.id = a.run_id
       WHERE a.status = 'pending' AND a.outside IS NOT NULL AND r.org_id = ?`,
    )
    .all(orgId);
  for (const row of open) {
    const reason = whyNot(runById(ctx.db, row.run_id)!, row.tool_name, outsideOf(row)!.connectionId);
    if (reason) settle(ctx, row.id, 'expired', { reason });
  }
}
