import type { Workshop } from '../core/app';
import { type NewNotice, notify } from '../notices/notify';
import type { RoomRow } from './room';

const MOST_SHOWN = 200;

/** Tells people about something in a room, with the beginning of its text on one line. */
export function notifyFrom(
  shop: Workshop,
  room: RoomRow,
  personIds: Iterable<string>,
  { body, ...notice }: Pick<NewNotice, 'kind' | 'title' | 'body' | 'href'>,
): void {
  notify(shop, personIds, {
    href: `/room/${room.id}`,
    ...notice,
    body: body.replace(/\s+/g, ' ').trim().slice(0, MOST_SHOWN),
    roomName: room.name,
    roomId: room.id,
    orgId: room.org_id,
  });
}
