import { onlyLooks, readableDiff } from '../agent-workspace/secret-files';
import type { ServerContext } from '../core/app';
import { Failure } from '../core/failure';
import { grouped } from '../core/grouped';
import { perServer } from '../core/per-server';
import { machineLink } from '../machines/link';
import type { RoomConnection } from '../rooms/connections';
import { followBranch } from '../rooms/follow-branch';
import { broadcastAgents } from '../rooms/info';
import { connectionsIn } from '../rooms/people';
import { roomAccess, roomById } from '../rooms/room';
import { type SeatRow, seatFolder, seatOf, updateSeat } from '../rooms/seat';
import { seatMachine } from '../rooms/seat-machine';
import { toChannel } from '../runs/messages';

/**
 * The agent's whole change as git sees it in its folder now, unless nobody asks for it; the seat follows its branch and
 * its origin in any case.
 */
export async function readDiff(ctx: ServerContext, seat: SeatRow, { withoutDiff = false } = {}): Promise<string> {
  const repoPath = seatFolder(seat);
  if (!repoPath) return '';
  const machine = seatMachine(ctx.db, seat, roomById(ctx.db, seat.room_id)!);
  const from = { machineId: machine.id, askedAt: Date.now() };
  const { snapshot } = await machineLink(ctx).request(machine.id, 'worker:workspace-git', { repoPath, withoutDiff });
  ctx.events.emit('git-read', seat, repoPath, snapshot, from);
  followBranch(ctx, seat, snapshot.branch);
  const origin = snapshot.remoteUrl ?? '';
  if (!seat.repo_url && updateSeat(ctx.db, seat.id, { origin_url: origin }) && (origin || seat.origin_url)) {
    broadcastAgents(ctx, seat.room_id);
  }
  return snapshot.diff;
}

/** The socket room of the windows that show an agent's diff. */
export const diffChannel = (agentId: string) => `diff:${agentId}`;

/** Shows an agent's diff in these windows of its room, as their people may read it. */
export function sendDiff(ctx: ServerContext, windows: RoomConnection[], diff: string, agentId: string): void {
  const readers = windows.flatMap(({ socket, person, roomId }) => {
    const access = roomAccess(ctx.db, person, roomId);
    return access ? { id: socket.id, access } : [];
  });
  // A large one takes its time to cut and to pack: once for all who read the same.
  for (const [, group] of grouped(readers, ({ access }) => onlyLooks(access))) {
    const ids = group.map(({ id }) => id);
    toChannel(ctx, ids).emit('diff-update', readableDiff(group[0]!.access, diff), agentId);
  }
}

const EDITS_MS = 1000;
const planned = perServer(() => new Map<string, NodeJS.Timeout>());

/** Looks at an agent's folder anew, once for a series of edits, for the windows that show its diff. */
export function refreshDiff(ctx: ServerContext, roomId: string, agentId: string, delayMs = EDITS_MS): void {
  const timers = planned(ctx);
  if (timers.has(agentId) && delayMs > 0) return;
  clearTimeout(timers.get(agentId));
  const refresh = async () => {
    timers.delete(agentId);
    if (!ctx.db.open) return;
    try {
      const windows = connectionsIn(ctx, roomId).filter(({ socket }) => socket.rooms.has(diffChannel(agentId)));
      const diff = await readDiff(ctx, seatOf(ctx.db, roomId, agentId), { withoutDiff: windows.length === 0 });
      sendDiff(ctx, windows, diff, agentId);
    } catch (error) {
      // Without git or without the machine there is nothing to show; the next edit tries again.
      if (!(error instanceof Failure)) console.error('[server] diff', error);
    }
  };
  timers.set(agentId, setTimeout(refresh, delayMs).unref());
}
