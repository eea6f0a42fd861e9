import { createHash } from 'node:crypto';
import { setImmediate as nextTurn } from 'node:timers/promises';
import type { RoomListItem } from '../../common/rooms';
import type { ServerContext } from '../core/app';
import { type ListEntry, TaggedList } from '../core/tagged-list';
import { isManager, workspaceOf } from '../workspaces/workspace-of';
import { type ListPart, listParts } from './list-cache';
import { listItems } from './list-items';

const IN_WORKSPACE = `SELECT r.id, m.role IS 'owner' OR @isManager, r.active_at FROM rooms r
  LEFT JOIN room_members m ON m.room_id = r.id AND m.person_id = @person
  WHERE r.org_id = @org AND r.status IN (SELECT value FROM json_each(@statuses))
    AND (m.role IS NOT NULL OR (r.visibility = 'team' AND NOT EXISTS
      (SELECT 1 FROM room_removals x WHERE x.room_id = r.id AND x.person_id = @person)))`;

const AS_GUEST = `SELECT r.id, m.role IS 'owner', r.active_at FROM room_members m JOIN rooms r ON r.id = m.room_id
  WHERE m.person_id = @person AND r.status IN (SELECT value FROM json_each(@statuses))
    AND NOT EXISTS (SELECT 1 FROM members w WHERE w.org_id = r.org_id AND w.person_id = @person)`;

const digestOf = (data: string | Buffer) => createHash('sha1').update(data).digest('base64url');

function partOf(item: Omit<RoomListItem, 'myCanManage'>): ListPart {
  const entries: ListEntry[] = [];
  return (canManage) => {
    if (!entries[canManage]) {
      const json = Buffer.from(JSON.stringify({ ...item, myCanManage: canManage === 1 }));
      entries[canManage] = { id: item.id, version: digestOf(json), json };
    }
    return entries[canManage];
  };
}

interface Wanted {
  orgId?: string | null;
  withArchived: boolean;
}

/** The sessions that the person may open, latest activity first. */
function openTo({ db }: ServerContext, person: { id: string }, { orgId, withArchived }: Wanted) {
  const workspace = workspaceOf(db, person, orgId);
  return db
    .prepare<unknown[], [id: string, canManage: 0 | 1]>(
      `${IN_WORKSPACE} ${workspace.isPersonal ? `UNION ALL ${AS_GUEST}` : ''} ORDER BY 3 DESC, 1`,
    )
    .raw()
    .all({
      person: person.id,
      org: workspace.id,
      isManager: +isManager(workspace),
      statuses: JSON.stringify(['active', 'stopped', ...(withArchived ? ['archived'] : [])]),
    });
}

/** Of thousands, as after a start, each step leaves the others their turn. */
const READ_AT_ONCE = 200;

/**
 * The sessions of a workspace that the person may open, latest activity first. Those that other people invited them to
 * stand with the personal ones. Every window asks every few seconds, so only rooms that have changed are read.
 */
export async function roomList(
  ctx: ServerContext,
  person: { id: string },
  wanted: Wanted,
): Promise<TaggedList<RoomListItem[]>> {
  const parts = listParts(ctx);
  for (;;) {
    // Asked anew after each step: the person may have lost a right meanwhile.
    const rooms = openTo(ctx, person, wanted);
    const missing = rooms.filter(([id]) => !parts.has(id));
    const next = missing.slice(0, READ_AT_ONCE);
    const items =
      next.length > 0
        ? listItems(
            ctx,
            next.map(([id]) => id),
          )
        : [];
    for (const item of items) parts.set(item.id, partOf(item));
    if (missing.length === next.length) {
      const listed = rooms.map(([id, canManage]) => parts.get(id)!(canManage));
      return new TaggedList(digestOf(listed.map(({ version }) => version).join()), () => listed);
    }
    for (const [id, canManage] of next) parts.get(id)!(canManage);
    await nextTurn();
  }
}
