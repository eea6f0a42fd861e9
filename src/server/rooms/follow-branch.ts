import type { ServerContext } from '../core/app';
import { broadcastAgents } from './info';
import type { SeatRow } from './seat';

/**
 * Has the seat name the branch that its folder is on, whoever switched it, and gives the branch: null for none, which
 * workers call "HEAD". A pull request belongs to its branch.
 */
export function followBranch(ctx: ServerContext, seat: SeatRow, found: string | null): string | null {
  const branch = found === 'HEAD' ? null : found;
  if (!branch) return null;
  const { changes } = ctx.db
    .prepare('UPDATE seats SET branch = ?, pr_url = NULL WHERE id = ? AND branch IS NOT ?')
    .run(branch, seat.id, branch);
  if (changes > 0) broadcastAgents(ctx, seat.room_id);
  return branch;
}
