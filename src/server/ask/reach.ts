import type { Database } from '../core/database';
import { type Reader, readerOf } from '../memory/reader';
import { scopeIdOf, scopeOf, type Tag } from '../memory/tags';
import { openRoomIds, roomAccess } from '../rooms/room';
import { roleIn } from '../workspaces/workspace-of';
import type { Asker } from './question-log';
import { type AskOptions, askOptionsOf } from './settings';

/** What one answer may draw on, by the rights of this moment and by who will read it. */
export interface Reach extends Reader {
  options: AskOptions;
  /** The room in which it will stand. Without one, only the asker reads it. */
  roomId?: string;
  /** A guest is there, who has nothing of the workspace but this room. */
  isOnlyRoom: boolean;
  rooms: string[];
  /** The rooms whose conversations count. */
  chatRooms: string[];
  /** The asker's private rooms that only the settings keep out. */
  withheldRooms: string[];
}

/** For the screen, where whoever has a workspace to themselves keeps nothing private from it. */
export const privateRoomIds = (db: Database, orgId: string): Set<string> =>
  new Set(
    db
      .prepare<[string], string>(
        `SELECT r.id FROM rooms r JOIN orgs o ON o.id = r.org_id
         WHERE o.id = ? AND r.visibility <> 'team' AND o.personal_of IS NULL`,
      )
      .pluck()
      .all(orgId),
  );

/**
 * What not everybody who may open a room may read, now or when they are invited: private rooms, and those they were put
 * out of. A team's room is open also to those who haven't joined it.
 */
function closedToSomebodyIn(db: Database, orgId: string, roomId: string): string[] {
  const privates = db.prepare<[string], string>("SELECT id FROM rooms WHERE org_id = ? AND visibility <> 'team'");
  const removals = db
    .prepare<[string], { room_id: string; id: string }>(
      'SELECT room_id, person_id AS id FROM room_removals JOIN rooms r ON r.id = room_id WHERE r.org_id = ?',
    )
    .all(orgId)
    .filter((person) => roomAccess(db, person, roomId) && !roomAccess(db, person, person.room_id));
  return [...privates.pluck().all(orgId), ...removals.map(({ room_id }) => room_id)];
}

const hasGuests = (db: Database, orgId: string, roomId: string) =>
  db
    .prepare<[string], string>('SELECT person_id FROM room_members WHERE room_id = ?')
    .pluck()
    .all(roomId)
    .some((personId) => !roleIn(db, orgId, personId));

export function reachOf(db: Database, { orgId, personId }: Asker, roomId?: string): Reach {
  const reader = readerOf(db, orgId, personId);
  const options = askOptionsOf(db, orgId);
  const open = openRoomIds(db, orgId, personId);
  const privates = privateRoomIds(db, orgId);
  const isOnlyRoom = roomId !== undefined && hasGuests(db, orgId, roomId);
  const keptOut = new Set(roomId ? closedToSomebodyIn(db, orgId, roomId) : options.includePrivateRooms ? [] : privates);
  const rooms = new Set(open.filter((id) => id === roomId || !(isOnlyRoom || keptOut.has(id))));

  function reads(tag: Tag): boolean {
    const scope = scopeOf(tag);
    if (scope === 'room') return rooms.has(scopeIdOf(tag));
    return !isOnlyRoom && !(roomId && scope === 'user') && reader.reads(tag);
  }

  return {
    ...reader,
    reads,
    options,
    roomId,
    isOnlyRoom,
    rooms: [...rooms],
    chatRooms: [...rooms].filter((id) => options.includeRooms || id === roomId || privates.has(id)),
    withheldRooms: roomId ? [] : open.filter((id) => keptOut.has(id)),
  };
}
