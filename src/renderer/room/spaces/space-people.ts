import { compareNames } from '../../../common/names';
import type { RoomMember, RoomParticipant } from '../../../common/rooms';
import type { SpacePerson } from './space-context';

/** Everyone who belongs to the room or is in it right now: the person first, then who is online, each by name. */
export function collectSpacePeople(
  participants: readonly RoomParticipant[],
  members: readonly RoomMember[],
  mySocketId: string | null,
  myUserId?: string,
): SpacePerson[] {
  const live = new Map<string, RoomParticipant>();
  for (const participant of participants) {
    const key = participant.userId || participant.socketId;
    if (!live.has(key) || participant.socketId === mySocketId) live.set(key, participant);
  }

  const people = members.map(({ userId, name, email, role, avatarUrl, online, drivingAgentIds }): SpacePerson => {
    const present = live.get(userId);
    live.delete(userId);
    return {
      key: userId,
      userId,
      name,
      email,
      role,
      color: present?.color,
      avatarUrl: avatarUrl ?? present?.avatarUrl,
      online: online || present !== undefined,
      driving: drivingAgentIds?.length ?? 0,
      isMe: userId === myUserId,
    };
  });
  for (const [key, { socketId, userId, name, color, avatarUrl, role, isOwner, drivingAgentIds }] of live) {
    people.push({
      key,
      userId,
      name,
      color,
      avatarUrl,
      role: role ?? (isOwner ? 'owner' : undefined),
      online: true,
      driving: drivingAgentIds?.length ?? 0,
      isMe: socketId === mySocketId || (Boolean(myUserId) && userId === myUserId),
    });
  }
  return people.sort((a, b) => +b.isMe - +a.isMe || +b.online - +a.online || compareNames(a.name, b.name));
}
