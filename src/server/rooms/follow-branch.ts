import type { ServerContext } from '../core/app';
import { broadcastAgents } from './info';
import type { SeatRow } from './seat';
import { setSeatBranch } from './seat';

/**
 * Has the seat name the branch that its folder is on, whoever switched it, and gives the branch: null for none, which
 * workers call "HEAD". A pull request belongs to its branch.
 */
export function followBranch(ctx: ServerContext, seat: SeatRow, found: string | null): string | null {
  const branch = found === 'HEAD' ? null : found;
  if (!branch) return null;
  if (setSeatBranch(ctx.db, seat.id, branch)) broadcastAgents(ctx, seat.room_id);
  return branch;
}
