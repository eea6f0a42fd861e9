import { createHash } from 'node:crypto';
import { setImmediate as nextTurn } from 'node:timers/promises';
import type { RoomListItem } from '../../common/rooms';
import type { ServerContext } from '../core/app';
import { type ListEntry, TaggedList } from '../core/tagged-list';
import { isManager, workspaceOf } from '../workspaces/workspace-of';
import { type ListPart, listParts } from './list-cache';
import { listItems, type SharedItem } from './list-items';

const IN_WORKSPACE = `SELECT r.id, r.active_at FROM rooms r
  WHERE r.org_id = @org AND r.status IN (SELECT value FROM json_each(@statuses))
    AND ((r.visibility = 'team' AND NOT EXISTS
        (SELECT 1 FROM room_removals x WHERE x.room_id = r.id AND x.person_id = @person))
      OR r.id IN (SELECT room_id FROM room_members WHERE person_id = @person))`;

const AS_GUEST = `SELECT r.id, r.active_at FROM room_members m JOIN rooms r ON r.id = m.room_id
  WHERE m.person_id = @person AND r.status IN (SELECT value FROM json_each(@statuses))
    AND NOT EXISTS (SELECT 1 FROM members w WHERE w.org_id = r.org_id AND w.person_id = @person)`;

const digestOf = (data: string | Buffer) => createHash('sha1').update(data).digest('base64url');

function partOf({ askedIds, ...item }: SharedItem): ListPart {
  const asked = new Set(item.seats.flatMap(({ agentId, asks }) => (asks ? askedIds.get(agentId)! : [])));
  const entries = new Map<boolean | string, ListEntry>();
  return (canManage, personId) => {
    const key = asked.has(personId) ? `${canManage} ${personId}` : canManage;
    const made = entries.get(key);
    if (made) return made;
    const seats = item.seats.map(({ asks, ...seat }) =>
      askedIds.get(seat.agentId) === personId ? { ...seat, asks } : seat,
    );
    const json = Buffer.from(JSON.stringify({ ...item, seats, myCanManage: canManage }));
    const entry = { id: item.id, version: digestOf(json), json };
    entries.set(key, entry);
    return entry;
  };
}

interface Wanted {
  orgId?: string | null;
  withArchived: boolean;
}

/** The sessions that the person may open, latest activity first, and which of them they may manage. */
function openTo({ db }: ServerContext, person: { id: string }, { orgId, withArchived }: Wanted) {
  const workspace = workspaceOf(db, person, orgId);
  // Of thousands of rows, a second column to read would cost more than finding them.
  const ids = db
    .prepare<unknown[], string>(
      `${IN_WORKSPACE} ${workspace.isPersonal ? `UNION ALL ${AS_GUEST}` : ''} ORDER BY 2 DESC, 1`,
    )
    .pluck()
    .all({
      person: person.id,
      org: workspace.id,
      statuses: JSON.stringify(['active', 'stopped', ...(withArchived ? ['archived'] : [])]),
    });
  // One's personal workspace also lists sessions of other people.
  const managesAll = isManager(workspace) && !workspace.isPersonal;
  const hosted = new Set(
    db
      .prepare<[string], string>("SELECT room_id FROM room_members WHERE person_id = ? AND role = 'owner'")
      .pluck()
      .all(person.id),
  );
  return { ids, canManage: (id: string) => managesAll || hosted.has(id) };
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
    const { ids, canManage } = openTo(ctx, person, wanted);
    const missing = ids.filter((id) => !parts.has(id));
    const next = missing.slice(0, READ_AT_ONCE);
    const items = next.length > 0 ? listItems(ctx, next) : [];
    for (const item of items) parts.set(item.id, partOf(item));
    if (missing.length === next.length) {
      const listed = ids.map((id) => parts.get(id)!(canManage(id), person.id));
      return new TaggedList(digestOf(listed.map(({ version }) => version).join()), () => listed);
    }
    for (const id of next) parts.get(id)!(canManage(id), person.id);
    await nextTurn();
  }
}
