import { fetchRoom } from '../../../api/rooms';
import { rememberRoomSnapshot } from '../../../state/room-snapshots';

const PREFETCH_TTL_MS = 30_000;
const prefetchedAt = new Map<string, number>();

/** Loads a room's record before the click, so that the room opens with its controls. */
function prefetchRoom(roomId: string): void {
  if (!roomId || Date.now() - (prefetchedAt.get(roomId) ?? 0) < PREFETCH_TTL_MS) return;
  prefetchedAt.set(roomId, Date.now());
  fetchRoom(roomId).then(rememberRoomSnapshot, () => {});
}

export const prefetchHandlers = (roomId: string) => ({
  onMouseEnter: () => prefetchRoom(roomId),
  onFocus: () => prefetchRoom(roomId),
});
