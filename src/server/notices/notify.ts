import type { UserNotification } from '../../common/workspaces';
import type { ServerContext } from '../core/app';
import type { Database } from '../core/database';
import { newId } from '../core/secrets';

const MONTH = 30 * 24 * 60 * 60 * 1000;

/** The socket room of the connections that hear a person's notices. */
export const noticesRoom = (personId: string) => `notices:${personId}`;

export interface NewNotice extends Pick<UserNotification, 'kind' | 'title' | 'body' | 'roomName' | 'roomId' | 'href'> {
  /** The workspace that it is about; it goes with it. */
  orgId?: string;
}

/** Tells people something. It is in their inbox before it is pushed, since the app reads its lists again at the push. */
export function notify({ db, io }: ServerContext, personIds: Iterable<string>, notice: NewNotice): void {
  const { orgId = null, roomId = null, href = null, kind, title, body, roomName } = notice;
  const createdAt = Date.now();
  const insert = db.prepare(
    `INSERT INTO notices (id, person_id, org_id, kind, title, body, room_name, room_id, href, created_at)
     VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?)`,
  );
  const made = [...new Set(personIds)].map((personId) => ({ personId, id: newId('ntc_') }));
  db.transaction(() => {
    db.prepare('DELETE FROM notices WHERE created_at < ?').run(createdAt - MONTH);
    for (const { personId, id } of made) {
      insert.run(id, personId, orgId, kind, title, body, roomName, roomId, href, createdAt);
    }
  })();
  for (const { personId, id } of made) {
    const { orgId: _, ...shown } = notice;
    const pushed: UserNotification = { ...shown, id, readAt: null, createdAt };
    io.to(noticesRoom(personId)).emit('user-notification', pushed);
  }
}

interface NoticeRow extends Omit<UserNotification, 'roomId' | 'href'> {
  roomId: string | null;
  href: string | null;
}

/** The person's notices of the last 30 days, newest first. */
export function inboxOf(db: Database, personId: string): { items: UserNotification[]; unread: number } {
  const items = db
    .prepare<unknown[], NoticeRow>(
      `SELECT id, kind, title, body, room_name AS roomName, room_id AS roomId, href, read_at AS readAt, created_at AS createdAt
       FROM notices WHERE person_id = ? AND created_at >= ? ORDER BY created_at DESC, rowid DESC`,
    )
    .all(personId, Date.now() - MONTH)
    .map(({ roomId, href, ...item }) => ({ ...item, ...(roomId && { roomId }), ...(href && { href }) }));
  return { items, unread: items.filter(({ readAt }) => readAt === null).length };
}
