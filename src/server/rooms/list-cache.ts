import type { ServerContext } from '../core/app';
import { perServer } from '../core/per-server';
import type { ListEntry } from '../core/tagged-list';

/** A room's item of the list as that person gets it; made when first asked for. Most people share theirs. */
export type ListPart = (canManage: boolean, personId: string) => ListEntry;

/** Whose change shows in which room's item; NULL means in any. */
const SOURCES: [event: string, table: string, room: string][] = [
  ['UPDATE', 'rooms', 'old.id'],
  ['DELETE', 'rooms', 'old.id'],
  ...['seats', 'room_members', 'approvals'].flatMap((table): typeof SOURCES => [
    ['INSERT', table, 'new.room_id'],
    ['UPDATE', table, 'old.room_id'],
    ['DELETE', table, 'old.room_id'],
  ]),
  ['UPDATE OF name, picture_id', 'people', 'NULL'],
  ['UPDATE OF name', 'orgs', 'NULL'],
];

/**
 * The items of the room list by room. Triggers of this connection drop one when a row behind it changes, so that no
 * writer has to remember the cache. Who may see a room is never cached.
 */
export const listParts = perServer(({ db }: ServerContext) => {
  const parts = new Map<string, ListPart>();
  db.function('drop_list_part', (roomId: string | null) => {
    if (roomId === null) parts.clear();
    else parts.delete(roomId);
    return null;
  });
  for (const [index, [event, table, room]] of SOURCES.entries()) {
    db.exec(
      `CREATE TEMP TRIGGER list_part_${index} AFTER ${event} ON ${table} BEGIN SELECT drop_list_part(${room}); END`,
    );
  }
  return parts;
});
