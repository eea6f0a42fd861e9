import type { ServerContext } from '../core/app';
import { type RunRow, runById } from '../runs/run';
import { settle } from './approvals';
import { outsideOf, pendingRows } from './request';

/** Ends the open requests of a run that is over. */
export function expireApprovals(ctx: ServerContext, runId: string): void {
  for (const { id } of pendingRows(ctx.db, 'run_id = ?', runId)) settle(ctx, id, 'expired');
}

/** Ends the open requests to use a connection, which can't be carried out as they were shown any more. */
export function expireRequestsFor(ctx: ServerContext, connectionId: string, reason: string): void {
  const open = pendingRows(ctx.db, "outside ->> '$.connectionId' = ?", connectionId);
  for (const { id } of open) settle(ctx, id, 'expired', { reason });
}

/** Ends a workspace's open requests to use outside tools for which `whyNot` has a reason. */
export function expireWithdrawn(
  ctx: ServerContext,
  orgId: string,
  whyNot: (run: RunRow, toolName: string, connectionId: string) => string | undefined,
): void {
  const ofOrg = 'outside IS NOT NULL AND (SELECT org_id FROM runs WHERE id = run_id) = ?';
  for (const row of pendingRows(ctx.db, ofOrg, orgId)) {
    const reason = whyNot(runById(ctx.db, row.run_id)!, row.tool_name, outsideOf(row)!.connectionId);
    if (reason) settle(ctx, row.id, 'expired', { reason });
  }
}
