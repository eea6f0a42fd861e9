import type { ServerContext } from '../core/app';
import { afterCommit, transaction } from '../core/transaction';
import {
  deleteNoticesOf,
  deleteOldNotices,
  markSubjectRead,
  type NewNotice,
  type NoticePlace,
  saveNotice,
} from './notice';

/** The socket room of the connections that hear a person's notices. */
export const noticesRoom = (personId: string) => `notices:${personId}`;

/** The address of a list as the notice means it: whoever opens it may be in another workspace. */
export const listIn = (orgId: string, path: string) => `${path}?${new URLSearchParams({ org: orgId })}`;

/** Tells people something. It is in their inbox before it is pushed, since the app reads its lists again at the push. */
export function notify(ctx: ServerContext, personIds: Iterable<string>, notice: NewNotice): void {
  transaction(ctx, () => {
    deleteOldNotices(ctx.db);
    for (const personId of new Set(personIds)) {
      const saved = saveNotice(ctx.db, personId, notice);
      afterCommit(ctx, () => ctx.io.to(noticesRoom(personId)).emit('user-notification', saved));
    }
  });
}

/** Has the windows of these people load their inbox again. */
export function broadcastRead(ctx: ServerContext, personIds: string[]): void {
  if (personIds.length > 0) afterCommit(ctx, () => ctx.io.to(personIds.map(noticesRoom)).emit('notifications-read'));
}

/** What was waited for is decided or gone, for everybody or for one person, so the notices about it count as read. */
export const settleNotices = (ctx: ServerContext, subjectId: string, personId?: string) =>
  broadcastRead(ctx, markSubjectRead(ctx.db, subjectId, personId));

/** What the person was told of a place goes with their right to it, also from the windows that they have open. */
export function withdrawNotices(ctx: ServerContext, personId: string, place: NoticePlace): void {
  if (deleteNoticesOf(ctx.db, personId, place)) broadcastRead(ctx, [personId]);
}
