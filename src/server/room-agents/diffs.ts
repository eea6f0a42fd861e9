import type { Workshop } from '../core/app';
import { Failure } from '../core/failure';
import { perServer } from '../core/per-server';
import { machineLink } from '../machines/link';
import { followBranch } from '../rooms/follow-branch';
import { connectionsIn } from '../rooms/people';
import { roomById } from '../rooms/room';
import { type SeatRow, seatFolder, seatOf } from '../rooms/seat';
import { seatMachine } from '../rooms/seat-machine';
import { roomChannel, tellRoom } from '../runs/messages';

/** The agent's whole change as git sees it in its folder now; the seat follows the branch that it is on. */
export async function readDiff(shop: Workshop, seat: SeatRow): Promise<string> {
  const repoPath = seatFolder(seat);
  if (!seat.machine_id || !repoPath) return '';
  const machine = seatMachine(shop.db, seat, roomById(shop.db, seat.room_id)!);
  const { snapshot } = await machineLink(shop).request(machine.id, 'worker:workspace-git', { repoPath });
  followBranch(shop, seat, snapshot.branch);
  return snapshot.diff;
}

const EDITS_MS = 1000;
const planned = perServer(() => new Map<string, NodeJS.Timeout>());

/** Shows the room an agent's diff anew, once for a series of edits. */
export function refreshDiff(shop: Workshop, roomId: string, agentId: string, delayMs = EDITS_MS): void {
  const timers = planned(shop);
  if (timers.has(agentId) && delayMs > 0) return;
  clearTimeout(timers.get(agentId));
  const refresh = async () => {
    timers.delete(agentId);
    if (!shop.db.open) return;
    try {
      const diff = await readDiff(shop, seatOf(shop.db, roomId, agentId));
      if (connectionsIn(shop, roomId).length > 0) {
        tellRoom(shop, roomChannel(roomId)).emit('diff-update', diff, agentId);
      }
    } catch (error) {
      // Without git or without the machine there is nothing to show; the next edit tries again.
      if (!(error instanceof Failure)) console.error('[server] diff', error);
    }
  };
  timers.set(agentId, setTimeout(refresh, delayMs).unref());
}
