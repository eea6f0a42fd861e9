import { noticeTerms } from '../../common/notices';
import { notificationPreview } from '../../common/notification-preview';
import { oneLine } from '../../common/shorten';
import type { ServerContext } from '../core/app';
import type { NewNotice } from '../notices/notice';
import { notify } from '../notices/notify';
import type { RoomRow } from './room';

const MAX_SHOWN = 200;

/** Tells people about something in a room, with the beginning of its text on one line. */
export function notifyFrom(
  ctx: ServerContext,
  room: RoomRow,
  personIds: Iterable<string>,
  { body, ...notice }: Pick<NewNotice, 'kind' | 'title' | 'body' | 'href' | 'subjectId'>,
): void {
  notify(ctx, personIds, {
    href: `/room/${room.id}`,
    ...notice,
    body:
      noticeTerms(notice.kind).body === 'command'
        ? oneLine(body).slice(0, MAX_SHOWN)
        : notificationPreview(body, MAX_SHOWN),
    roomName: room.name,
    roomId: room.id,
    orgId: room.org_id,
  });
}
