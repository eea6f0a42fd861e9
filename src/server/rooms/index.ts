import { z } from 'zod';
import { mayInRoom } from '../../common/room-rights';
import type { RoomAgent } from '../../common/rooms';
import { roomTools } from '../agent-tools/tools';
import { shells } from '../machines/shells';
import { forgetAllowedTools } from '../approvals/approvals';
import type { Family } from '../core/app';
import { conflict } from '../core/failure';
import { nameText } from '../core/name-text';
import { newId } from '../core/secrets';
import { agentBackends, hostedModels } from '../hosted/backends';
import { restHosted } from '../hosted/hosted';
import { machineLink } from '../machines/link';
import { pictureUrl } from '../pictures/picture';
import { runEngine } from '../runs/engine';
import { keepTogether } from '../core/transaction';
import { roomChannel, tellRoom } from '../runs/messages';
import { workspaceOf } from '../workspaces/workspace-of';
import { addAgent, agentLabel, newAgent, readScope, requireFreeScope } from '../room-agents/add-agent';
import { serveRoomRuns, setStatus, workEnded } from '../room-agents/agent-runs';
import { chatCommands } from '../room-agents/commands';
import { watchAbsentDrivers } from './control';
import { exportRoom } from './export';
import { agentsOf, roomInfo, roomList, tellAgents } from './info';
import { afterWork, integrateAgent, settleIntegrations } from '../room-agents/integrate';
import { createInvite, inviteByEmail, invitesOf, joinByInvite, registerRoomInvitePage, revokeInvite } from './invites';
import { changeRole, leaveWorkspaceRooms, removeFromRoom, setVisibility } from './membership';
import { joinRoom, membersOfRoom, putOut } from './people';
import { cursorRepositories, githubRepositories } from '../keys/repositories';
import { ackReview } from './reviews';
import { drives, requireActive, requireRoomRole } from './room';
import { roomMigrations } from './schema';
import { type SeatRow, seatOf, seatsOf } from './seat';
import { seatMachine } from './seat-machine';
import { serveRoomSockets } from '../room-socket/socket';
import { teamTools } from '../room-agents/tools';

const controlMode = z.enum(['open', 'driver', 'host']);
const approvalMode = z.enum(['off', 'dangerous', 'all']);
const visibility = z.enum(['team', 'private']);
const memberRole = z.enum(['editor', 'viewer']);
const modelId = z.string().trim().min(1).max(200);
const agentId = z.string().nullish();

const roomParams = z.object({ id: z.string() });
const seatParams = z.object({ id: z.string(), agentId: z.string() });
type RoomRequest = { Params: z.infer<typeof roomParams> };
type SeatRequest = { Params: z.infer<typeof seatParams> };
type OrgQuery = { Querystring: { orgId?: string } };

const newRoom = z.object({
  name: nameText.min(1, 'The session needs a name.').max(120, 'The name can have at most 120 characters.'),
  controlMode: controlMode.default('open'),
  approvalMode: approvalMode.default('off'),
  orgId: z.string().nullish(),
  visibility: visibility.nullish(),
});

export const rooms: Family = {
  name: 'rooms',
  migrations: roomMigrations,
  register(api, shop, site) {
    const { db, events } = shop;
    serveRoomRuns(shop);
    roomTools(shop).push(...teamTools(shop));
    serveRoomSockets(shop);
    settleIntegrations(shop);
    workEnded(shop).push((seat, end) => afterWork(shop, seat, end));
    chatCommands(shop).set('integrate', {
      anytime: false,
      run: async ({ person, room, seat }) => void (await integrateAgent(shop, person, room.id, seat.id)),
    });
    watchAbsentDrivers(shop);
    registerRoomInvitePage(site, shop);

    /** The room as the person sees it now, after whatever was changed. */
    const info = (person: { id: string }, roomId: string) =>
      roomInfo(shop, requireRoomRole(db, person, roomId, 'read'));
    const tell = (roomId: string) => tellRoom(shop, roomChannel(roomId));
    const mayDirect = (person: { id: string }, roomId: string, agentId: string) => {
      const access = requireRoomRole(db, person, roomId, 'read');
      const drivesAgent = drives(db, person.id, agentId);
      return mayInRoom('direct', { ...access, controlMode: access.room.control_mode, drivesAgent });
    };

    /** Ends all that goes on in a room and shows everyone out. The agents keep their seats. */
    function stop(roomId: string, status: 'stopped' | 'archived'): void {
      keepTogether(shop, () => {
        runEngine(shop).abort(roomId);
        db.prepare('UPDATE rooms SET status = ? WHERE id = ?').run(status, roomId);
        db.prepare('UPDATE seats SET driver_id = NULL WHERE room_id = ?').run(roomId);
        forgetAllowedTools(db, roomId);
        putOut(shop, roomId, null, 'Session stopped');
      });
      shells(shop).endIn(roomId);
      for (const { runtime, machine_id } of seatsOf(db, roomId)) {
        if (runtime === 'cloud' && machine_id) restHosted(shop, machine_id);
      }
    }

    api.get<OrgQuery>('/rooms', ({ person, query }) => roomList(shop, person, query.orgId));

    api.post('/rooms', { schema: { body: newRoom } }, ({ person, body }) => {
      const workspace = workspaceOf(db, person, body.orgId);
      const id = newId('room_');
      keepTogether(shop, () => {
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
      if (!hasJoined) joinRoom(shop, person.id, room.id, 'editor', false);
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
        setVisibility(shop, person, params.id, body.visibility);
        return info(person, params.id);
      },
    );

    api.post<RoomRequest>('/rooms/:id/stop', ({ person, params }, reply) => {
      const { room } = requireRoomRole(db, person, params.id, 'manage');
      if (room.status === 'active') stop(room.id, 'stopped');
      return reply.status(204).send();
    });
    api.post<RoomRequest>('/rooms/:id/archive', ({ person, params }, reply) => {
      const { room } = requireRoomRole(db, person, params.id, 'manage');
      if (room.status !== 'archived') stop(room.id, 'archived');
      return reply.status(204).send();
    });
    api.post(
      '/rooms/:id/abort',
      { schema: { params: roomParams, body: z.object({ agentId }) } },
      ({ person, params, body }, reply) => {
        requireRoomRole(db, person, params.id, 'read');
        const seats = body.agentId ? [seatOf(db, params.id, body.agentId)] : seatsOf(db, params.id);
        // Without a name all are meant that the person may direct.
        const own = body.agentId ? seats : seats.filter(({ id }) => mayDirect(person, params.id, id));
        requireRoomRole(db, person, params.id, 'direct', (own[0] ?? seats[0])?.id);
        for (const { id } of own) runEngine(shop).abort(params.id, id);
        return reply.status(204).send();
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
          people: people.map(({ picture, ...each }) => ({ ...each, avatarUrl: pictureUrl(shop, picture) })),
        };
      },
    );

    api.post<RoomRequest & { Params: { pingId: string } }>('/rooms/:id/pings/:pingId/ack', ({ person, params }) => ({
      ping: ackReview(shop, person, params.id, params.pingId),
    }));

    api.get<RoomRequest>('/rooms/:id/members', ({ person, params }) => {
      requireRoomRole(db, person, params.id, 'read');
      return { members: membersOfRoom(shop, params.id) };
    });
    api.patch(
      '/rooms/:id/members/:userId',
      { schema: { params: roomParams.extend({ userId: z.string() }), body: z.object({ role: memberRole }) } },
      ({ person, params, body }) => {
        changeRole(shop, person, params.id, params.userId, body.role);
        return { members: membersOfRoom(shop, params.id) };
      },
    );
    api.post(
      '/rooms/:id/members/remove',
      { schema: { params: roomParams, body: z.object({ userId: z.string() }) } },
      ({ person, params, body }, reply) => {
        removeFromRoom(shop, person, params.id, body.userId);
        return reply.status(204).send();
      },
    );

    api.get<RoomRequest & { Querystring: { agentId?: string } }>(
      '/rooms/:id/models',
      async ({ person, params, query }) => {
        const { room } = requireRoomRole(db, person, params.id, 'read');
        const seat = query.agentId ? seatOf(db, params.id, query.agentId) : seatsOf(db, params.id).at(-1);
        if (!seat) return { models: [{ id: 'auto', displayName: 'Auto' }] };
        if (seat.runtime === 'cloud') return { models: await hostedModels(shop, seat.backend) };
        const machine = seatMachine(db, seat, room);
        return machineLink(shop).request(machine.id, 'worker:list-models', { backend: seat.backend });
      },
    );
    api.patch(
      '/rooms/:id/model',
      { schema: { params: roomParams, body: z.object({ modelId, agentId }) } },
      ({ person, params, body }) => {
        requireActive(requireRoomRole(db, person, params.id, 'work'));
        if (body.agentId) {
          const seat = seatOf(db, params.id, body.agentId);
          db.prepare('UPDATE seats SET model_id = ? WHERE id = ?').run(body.modelId, seat.id);
        } else {
          db.prepare('UPDATE rooms SET model_id = ? WHERE id = ?').run(body.modelId, params.id);
        }
        tell(params.id).emit('model-updated', body.modelId, body.agentId ?? null);
        return info(person, params.id);
      },
    );
    api.patch(
      '/rooms/:id/cursor-session',
      { schema: { params: roomParams, body: z.object({ cursorSessionId: z.string().max(200).nullable(), agentId }) } },
      ({ person, params, body: { cursorSessionId, agentId } }) => {
        requireActive(requireRoomRole(db, person, params.id, 'work'));
        if (agentId) {
          const seat = seatOf(db, params.id, agentId);
          if (seat.backend !== 'cursor') throw conflict(`${seat.label} doesn’t work with Cursor.`);
          db.prepare('UPDATE seats SET session_id = ? WHERE id = ?').run(cursorSessionId, seat.id);
          tellAgents(shop, params.id);
        }
        db.prepare('UPDATE rooms SET cursor_session_id = ? WHERE id = ?').run(cursorSessionId, params.id);
        if (agentId) tell(params.id).emit('cursor-session-updated', agentId, cursorSessionId);
        else tell(params.id).emit('cursor-session-updated', cursorSessionId);
        return info(person, params.id);
      },
    );

    api.post(
      '/rooms/:id/agents/validate-scope',
      {
        schema: {
          params: roomParams,
          body: z.object({ scopePath: z.string().nullish(), excludeAgentId: z.string().optional() }),
        },
      },
      ({ person, params, body }, reply) => {
        requireRoomRole(db, person, params.id, 'manage');
        requireFreeScope(db, params.id, readScope(body.scopePath), body.excludeAgentId);
        return reply.status(204).send();
      },
    );
    api.post('/rooms/:id/agents', { schema: { params: roomParams, body: newAgent } }, ({ person, params, body }) =>
      addAgent(shop, person, params.id, body),
    );
    api.patch(
      '/rooms/:id/agents/:agentId',
      {
        schema: {
          params: seatParams,
          body: z.object({ label: agentLabel.optional(), planMode: z.boolean().optional() }),
        },
      },
      ({ person, params, body }): RoomAgent => {
        requireRoomRole(db, person, params.id, 'manage');
        const seat = seatOf(db, params.id, params.agentId);
        db.prepare('UPDATE seats SET label = ?, plan_mode = ? WHERE id = ?').run(
          body.label ?? seat.label,
          body.planMode === undefined ? seat.plan_mode : +body.planMode,
          seat.id,
        );
        tellAgents(shop, params.id);
        return agentsOf(shop, requireRoomRole(db, person, params.id, 'read').room).find(({ id }) => id === seat.id)!;
      },
    );
    api.post<SeatRequest>('/rooms/:id/agents/:agentId/stop', ({ person, params }, reply) => {
      requireRoomRole(db, person, params.id, 'manage');
      const seat: SeatRow = seatOf(db, params.id, params.agentId);
      keepTogether(shop, () => {
        runEngine(shop).abort(params.id, seat.id);
        setStatus(shop, params.id, seat.id, 'stopped');
        db.prepare('UPDATE seats SET driver_id = NULL WHERE id = ?').run(seat.id);
        tellAgents(shop, params.id);
      });
      shells(shop).endIn(params.id, seat.id);
      if (seat.runtime === 'cloud' && seat.machine_id) restHosted(shop, seat.machine_id);
      return reply.status(204).send();
    });

    api.post<SeatRequest>('/rooms/:id/agents/:agentId/integrate', ({ person, params }) =>
      integrateAgent(shop, person, params.id, params.agentId),
    );

    api.get<RoomRequest>('/rooms/:id/export', ({ person, params }, reply) =>
      reply
        .type('application/json; charset=utf-8')
        .send(exportRoom(shop, requireRoomRole(db, person, params.id, 'read'))),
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
      ({ person, params, body }) => inviteByEmail(shop, person, params.id, body),
    );
    api.delete<{ Params: { code: string } }>('/auth/invite/:code', ({ person, params }, reply) => {
      revokeInvite(db, person, params.code);
      return reply.status(204).send();
    });
    api.post<{ Params: { code: string } }>('/auth/invite/:code/join', ({ person, params }) => ({
      roomId: joinByInvite(shop, person.id, params.code),
    }));

    api.get<OrgQuery>('/agent-backends', async ({ person, query }) => ({
      backends: await agentBackends(shop, person, workspaceOf(db, person, query.orgId)),
    }));
    api.get<OrgQuery>('/workspace/github/repos', async ({ person, query }) => ({
      repositories: await githubRepositories(shop, workspaceOf(db, person, query.orgId)),
    }));
    api.post(
      '/repositories',
      { schema: { body: z.object({ orgId: z.string().nullish() }) } },
      async ({ person, body }) => ({
        repositories: await cursorRepositories(shop, person, workspaceOf(db, person, body.orgId)),
      }),
    );

    events.on('member-gone', (orgId, personId) => leaveWorkspaceRooms(shop, orgId, personId));
    events.on('workspace-ending', (orgId) => {
      const ending = db.prepare<[string], { id: string }>('SELECT id FROM rooms WHERE org_id = ?').all(orgId);
      for (const { id } of ending) {
        db.prepare('DELETE FROM messages WHERE room_id = ?').run(id);
        putOut(shop, id, null, 'This workspace was deleted');
      }
    });
  },
};
