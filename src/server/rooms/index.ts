import { z } from 'zod';
import { nameText } from '../../common/api/name-text';
import type { Feature } from '../core/app';
import { newId } from '../core/secrets';
import { transaction } from '../core/transaction';
import { pictureUrl } from '../pictures/picture';
import { roomChannel, toChannel } from '../runs/messages';
import { workspaceOf } from '../workspaces/workspace-of';
import { watchAbsentDrivers } from './control';
import { exportRoom } from './export';
import { roomInfo, roomList } from './info';
import { createInvite, inviteByEmail, invitesOf, joinByInvite, registerRoomInvitePage, revokeInvite } from './invites';
import { changeRole, leaveWorkspaceRooms, removeFromRoom, setVisibility } from './membership';
import { joinRoom, membersOfRoom, putOut } from './people';
import { ackReview } from './reviews';
import { requireRoomRole } from './room';
import { roomMigrations } from './schema';

const controlMode = z.enum(['open', 'driver', 'host']);
const approvalMode = z.enum(['off', 'dangerous', 'all']);
const visibility = z.enum(['team', 'private']);
const memberRole = z.enum(['editor', 'viewer']);

const roomParams = z.object({ id: z.string() });
type RoomRequest = { Params: z.infer<typeof roomParams> };
type OrgQuery = { Querystring: { orgId?: string } };

const newRoom = z.object({
  name: nameText.min(1, 'The session needs a name.').max(120, 'The name can have at most 120 characters.'),
  controlMode: controlMode.default('open'),
  approvalMode: approvalMode.default('off'),
  orgId: z.string().nullish(),
  visibility: visibility.nullish(),
});

export const rooms: Feature = {
  name: 'rooms',
  migrations: roomMigrations,
  register(api, ctx, site) {
    const { db, events } = ctx;
    watchAbsentDrivers(ctx);
    registerRoomInvitePage(site, ctx);

    /** The room as the person sees it now, after whatever was changed. */
    const info = (person: { id: string }, roomId: string) => roomInfo(ctx, requireRoomRole(db, person, roomId, 'read'));
    const tell = (roomId: string) => toChannel(ctx, roomChannel(roomId));
    api.get<OrgQuery>('/rooms', ({ person, query }) => roomList(ctx, person, query.orgId));

    api.post('/rooms', { schema: { body: newRoom } }, ({ person, body }) => {
      const workspace = workspaceOf(db, person, body.orgId);
      const id = newId('room_');
      transaction(ctx, () => {
        db.prepare(
          `INSERT INTO rooms (id, org_id, owner_id, name, visibility, control_mode, approval_mode, active_at, created_at)
           VALUES (@id, @org, @person, @name, @visibility, @controlMode, @approvalMode, @now, @now)`,
        ).run({
          ...body,
          id,
          org: workspace.id,
          person: person.id,
          visibility: workspace.isPersonal ? 'private' : (body.visibility ?? 'team'),
          now: Date.now(),
        });
        db.prepare(
          "INSERT INTO room_members (room_id, person_id, role, invited, joined_at) VALUES (?, ?, 'owner', 0, ?)",
        ).run(id, person.id, Date.now());
      });
      return info(person, id);
    });

    api.get<RoomRequest>('/rooms/:id', ({ person, params }) => info(person, params.id));

    api.post<RoomRequest>('/rooms/:id/open', ({ person, params }) => {
      const { hasJoined, room } = requireRoomRole(db, person, params.id, 'read');
      if (room.status === 'stopped') db.prepare("UPDATE rooms SET status = 'active' WHERE id = ?").run(room.id);
      if (!hasJoined) joinRoom(ctx, person.id, room.id, 'editor', false);
      return info(person, room.id);
    });

    api.patch(
      '/rooms/:id/settings',
      {
        schema: {
          params: roomParams,
          body: z.object({ controlMode: controlMode.optional(), approvalMode: approvalMode.optional() }),
        },
      },
      ({ person, params, body }) => {
        const { room } = requireRoomRole(db, person, params.id, 'manage');
        db.prepare('UPDATE rooms SET control_mode = ?, approval_mode = ? WHERE id = ?').run(
          body.controlMode ?? room.control_mode,
          body.approvalMode ?? room.approval_mode,
          room.id,
        );
        if (body.controlMode) tell(room.id).emit('control-mode-updated', body.controlMode);
        return info(person, room.id);
      },
    );
    api.patch(
      '/rooms/:id/visibility',
      { schema: { params: roomParams, body: z.object({ visibility }) } },
      ({ person, params, body }) => {
        setVisibility(ctx, person, params.id, body.visibility);
        return info(person, params.id);
      },
    );

    api.get(
      '/rooms/:id/people',
      { schema: { params: roomParams, querystring: z.object({ ids: z.string().default('') }) } },
      ({ person, params, query }) => {
        const { room } = requireRoomRole(db, person, params.id, 'read');
        // Whoever wrote here may have left since.
        const people = db
          .prepare<unknown[], { userId: string; name: string; picture: string | null }>(
            `SELECT p.id AS userId, p.name, p.picture_id AS picture FROM people p
             WHERE p.id IN (SELECT value FROM json_each(@ids)) AND (
               EXISTS (SELECT 1 FROM members m WHERE m.org_id = @org AND m.person_id = p.id)
               OR EXISTS (SELECT 1 FROM room_members m WHERE m.room_id = @room AND m.person_id = p.id)
               OR EXISTS (SELECT 1 FROM messages m WHERE m.room_id = @room AND m.sender_id = p.id))`,
          )
          .all({ ids: JSON.stringify(query.ids.split(',').slice(0, 200)), org: room.org_id, room: room.id });
        return {
          people: people.map(({ picture, ...each }) => ({ ...each, avatarUrl: pictureUrl(ctx, picture) })),
        };
      },
    );

    api.post<RoomRequest & { Params: { pingId: string } }>('/rooms/:id/pings/:pingId/ack', ({ person, params }) => ({
      ping: ackReview(ctx, person, params.id, params.pingId),
    }));

    api.get<RoomRequest>('/rooms/:id/members', ({ person, params }) => {
      requireRoomRole(db, person, params.id, 'read');
      return { members: membersOfRoom(ctx, params.id) };
    });
    api.patch(
      '/rooms/:id/members/:userId',
      { schema: { params: roomParams.extend({ userId: z.string() }), body: z.object({ role: memberRole }) } },
      ({ person, params, body }) => {
        changeRole(ctx, person, params.id, params.userId, body.role);
        return { members: membersOfRoom(ctx, params.id) };
      },
    );
    api.post(
      '/rooms/:id/members/remove',
      { schema: { params: roomParams, body: z.object({ userId: z.string() }) } },
      ({ person, params, body }, reply) => {
        removeFromRoom(ctx, person, params.id, body.userId);
        return reply.status(204).send();
      },
    );

    api.get<RoomRequest>('/rooms/:id/export', ({ person, params }, reply) =>
      reply
        .type('application/json; charset=utf-8')
        .send(exportRoom(ctx, requireRoomRole(db, person, params.id, 'read'))),
    );

    api.post(
      '/auth/:id/invite',
      {
        schema: {
          params: roomParams,
          body: z.object({
            role: memberRole.default('viewer'),
            maxUses: z.int('Give a whole number of uses.').min(1, 'Give at least one use.').nullish(),
          }),
        },
      },
      ({ person, params, body }) => {
        requireRoomRole(db, person, params.id, 'manage');
        return createInvite(db, params.id, { role: body.role, maxUses: body.maxUses ?? null });
      },
    );
    api.get<RoomRequest>('/auth/:id/invites', ({ person, params }) => ({ invites: invitesOf(db, person, params.id) }));
    api.post(
      '/auth/:id/invite/email',
      {
        schema: {
          params: roomParams,
          body: z.object({ emails: z.array(z.string()), role: memberRole.default('viewer') }),
        },
      },
      ({ person, params, body }) => inviteByEmail(ctx, person, params.id, body),
    );
    api.delete<{ Params: { code: string } }>('/auth/invite/:code', ({ person, params }, reply) => {
      revokeInvite(db, person, params.code);
      return reply.status(204).send();
    });
    api.post<{ Params: { code: string } }>('/auth/invite/:code/join', ({ person, params }) => ({
      roomId: joinByInvite(ctx, person.id, params.code),
    }));

    events.on('member-gone', (orgId, personId) => leaveWorkspaceRooms(ctx, orgId, personId));
    events.on('workspace-ending', (orgId) => {
      const ending = db.prepare<[string], { id: string }>('SELECT id FROM rooms WHERE org_id = ?').all(orgId);
      for (const { id } of ending) {
        db.prepare('DELETE FROM messages WHERE room_id = ?').run(id);
        putOut(ctx, id, null, 'This workspace was deleted');
      }
    });
  },
};
