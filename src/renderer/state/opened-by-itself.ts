import { roomLinkPath } from '../../common/room-link';

/** The rooms that the app has opened by itself, as at its start, and that nobody has looked at since. */
const roomIds = new Set<string>();

/** Call it before the room's screen is drawn. Addresses of other screens count for nothing. */
export function noteOpenedByItself(href: string): void {
  const id = roomLinkPath(href)?.replace(/^\/room\/|\?.*$/g, '');
  if (id) roomIds.add(id);
}

/** Whether a person has chosen the room that is opened now. The next opening is theirs in any case. */
export const wasChosen = (roomId: string): boolean => !roomIds.delete(roomId);
