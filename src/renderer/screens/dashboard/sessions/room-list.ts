import { askedIn, type RoomListItem } from '../../../../common/rooms';

export const SESSION_GROUP_ORDER = ['needs', 'working', 'idle', 'archived'] as const;
export type SessionGroup = (typeof SESSION_GROUP_ORDER)[number];

export const SESSION_GROUP_LABEL: Record<SessionGroup, string> = {
  needs: 'Needs you',
  working: 'Working',
  idle: 'Idle',
  archived: 'Archived',
};

export function sessionGroupOf(room: RoomListItem): SessionGroup {
  const { status, pendingApprovals, workingAgents } = room;
  if (status !== 'active') return 'archived';
  if (pendingApprovals > 0 || askedIn(room).count > 0) return 'needs';
  return workingAgents > 0 ? 'working' : 'idle';
}

const COMPARED = [
  'id',
  'name',
  'status',
  'workingAgents',
  'pendingApprovals',
  'participantCount',
  'memberCount',
  'prUrl',
  'visibility',
] as const;

const seatSignature = ({ seats }: RoomListItem): string =>
  seats
    .map(({ agentId, working, waiting, asks, userId, backend, name }) =>
      [agentId, +working, waiting, asks, userId, backend, name].join(':'),
    )
    .join('|');

/** Whether a room's row can stay as it is. */
const sameRoom = (a: RoomListItem, b: RoomListItem): boolean =>
  COMPARED.every((field) => a[field] === b[field]) &&
  a.agentBackends.join() === b.agentBackends.join() &&
  seatSignature(a) === seatSignature(b);

/**
 * Rooms keep their places, so that none moves away under the pointer, and new ones come last. What hasn't changed stays
 * the same object, the list itself too.
 */
export function mergeRoomList(prev: RoomListItem[], next: RoomListItem[]): RoomListItem[] {
  if (prev.length === 0) return next;
  const unseen = new Map(next.map((room) => [room.id, room]));
  const kept = prev.flatMap((shown) => {
    const room = unseen.get(shown.id);
    unseen.delete(shown.id);
    return room ? [sameRoom(shown, room) ? shown : room] : [];
  });
  const merged = [...kept, ...unseen.values()];
  return merged.length === prev.length && merged.every((room, index) => room === prev[index]) ? prev : merged;
}
