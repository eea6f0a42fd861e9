import { createHash } from 'node:crypto';
import type { RoomListItem } from '../../common/rooms';
import type { ServerContext } from '../core/app';
import { TaggedJson } from '../core/tagged-json';
import { isManager, workspaceOf } from '../workspaces/workspace-of';
import { listParts } from './list-cache';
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

const [OPEN, COMMA, CLOSE] = ['[', ',', ']'].map((sign) => Buffer.from(sign)) as [Buffer, Buffer, Buffer];
const OPENINGS = [false, true].map((canManage) => Buffer.from(`{"myCanManage":${canManage},`));

/**
 * The sessions of a workspace that the person may open, latest activity first. Those that other people invited them to
 * stand with the personal ones. Every window asks every few seconds, so only rooms that have changed are read.
 */
export function roomList(
  ctx: ServerContext,
  person: { id: string },
  { orgId, withArchived }: { orgId?: string | null; withArchived: boolean },
): TaggedJson<RoomListItem[]> {
  const workspace = workspaceOf(ctx.db, person, orgId);
  const rooms = ctx.db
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

  const parts = listParts(ctx);
  const missing = rooms.filter(([id]) => !parts.has(id)).map(([id]) => id);
  for (const item of missing.length > 0 ? listItems(ctx, missing) : []) {
    const json = Buffer.from(JSON.stringify(item).slice(1));
    parts.set(item.id, { json, digest: digestOf(json) });
  }

  const listed = rooms.map(([id, canManage]) => ({ canManage, part: parts.get(id)! }));
  const tag = digestOf(listed.map(({ canManage, part }) => canManage + part.digest).join());
  return new TaggedJson(tag, () => {
    const pieces = [OPEN];
    for (const { canManage, part } of listed) {
      if (pieces.length > 1) pieces.push(COMMA);
      pieces.push(OPENINGS[canManage]!, part.json);
    }
    pieces.push(CLOSE);
    return Buffer.concat(pieces);
  });
}
