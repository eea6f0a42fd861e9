import type { RoomInfo } from '../../common/rooms';

/** The last record seen of each room, so that a room shows its name and settings before the server has answered. */
const snapshots = new Map<string, RoomInfo>();

export function rememberRoomSnapshot(room: RoomInfo | null | undefined): void {
  if (room?.id) snapshots.set(room.id, room);
}

export function rememberRoomSnapshots(rooms: readonly RoomInfo[] | null | undefined): void {
  for (const room of rooms ?? []) rememberRoomSnapshot(room);
}

export const getRoomSnapshot = (roomId: string | null | undefined): RoomInfo | null =>
  (roomId && snapshots.get(roomId)) || null;

/** For another person at the same computer: nobody sees the rooms of the one before. */
export const clearRoomSnapshots = (): void => snapshots.clear();
