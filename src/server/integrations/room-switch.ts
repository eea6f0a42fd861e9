/*
 * Shows a person the connections that matter in a room, and switches team connections there.
 * `switchInRoom` builds the view of `roomIntegrations` twice: first to check the right and the id,
 * then for its answer. Only exceptions are stored, as rows of `connections_off`, so a new
 * connection or room needs none.
 */
import type { RoomIntegrations } from '../../common/integrations';
import { mayInRoom } from '../../common/room-rights';
import type { ServerContext } from '../core/app';
import type { Database } from '../core/database';
import { forbidden, notFound } from '../core/failure';
import { transaction } from '../core/transaction';
import type { RoomAccess } from '../rooms/room';
import { roleIn } from '../workspaces/workspace-of';
import { broadcast, connectionsFor } from './connection';
import { hasTools } from './connection-tool';
import { policyOf, whyNotAllowed } from './policy';

/** A team connection is on in every room until it is switched off there. */
export const offInRoom = (db: Database, roomId: string) =>
  db.prepare<[string], string>('SELECT connection_id FROM connections_off WHERE room_id = ?').pluck().all(roomId);

/** A guest of the room gets no connections, and so has none to see or switch. */
export function roomIntegrations(db: Database, personId: string, access: RoomAccess): RoomIntegrations {
  // `isUsed` of a personal connection needs both stored tools and a policy that allows it.
  // `enabledInRoom` tells only of the switch: the policy may still refuse a team connection that
  // is on.
  const { room } = access;
  if (!roleIn(db, room.org_id, personId)) return { mine: [], team: [], canManage: false };
  const connections = connectionsFor(db, room.org_id, personId);
  const off = offInRoom(db, room.id);
  const policy = policyOf(db, room.org_id);
  return {
    mine: connections
      .filter(({ scope }) => scope === 'personal')
      .map((row) => ({
        provider: row.provider,
        label: row.label,
        isUsed: hasTools(db, row.id) && !whyNotAllowed(policy, row),
      })),
    team: connections
      .filter(({ scope }) => scope === 'org')
      .map(({ id, provider, label, team_access }) => ({
        id,
        provider,
        label,
        teamAccess: team_access,
        enabledInRoom: !off.includes(id),
      })),
    canManage: mayInRoom('work', { ...access, controlMode: room.control_mode, drivesAgent: false }),
  };
}

export function switchInRoom(ctx: ServerContext, personId: string, access: RoomAccess, id: string, enabled: boolean) {
  const { team, canManage } = roomIntegrations(ctx.db, personId, access);
  if (!canManage) throw forbidden('Only members of the workspace can switch its connections.');
  // `team` holds no personal connections, so their ids end here too. An unknown id must not reach
  // the insert, since `OR IGNORE` doesn't cover foreign keys.
  if (!team.some((connection) => connection.id === id)) throw notFound('That connection doesn’t exist any more.');
  const { org_id: orgId } = access.room;
  // Repeating a switch is harmless: the delete finds no row, or the insert meets the primary key
  // and is ignored.
  transaction(ctx, () => {
    ctx.db
      .prepare(
        enabled
          ? 'DELETE FROM connections_off WHERE room_id = ? AND connection_id = ?'
          : 'INSERT OR IGNORE INTO connections_off (room_id, connection_id) VALUES (?, ?)',
      )
      .run(access.room.id, id);
    // Only switching off takes tools away. The event names the connection but not the room.
    if (!enabled) ctx.events.emit('tools-withdrawn', orgId, id);
    broadcast(ctx, orgId, 'integration-status');
  });
  return roomIntegrations(ctx.db, personId, access);
}
