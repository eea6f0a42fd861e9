import { z } from 'zod';
import { mayInRoom } from '../../common/room-rights';
import type { RoomAgent } from '../../common/rooms';
import { roomTools } from '../agent-tools/tools';
import { forgetAllowedTools } from '../approvals/approvals';
import type { Feature } from '../core/app';
import { conflict } from '../core/failure';
import { transaction } from '../core/transaction';
import { hostedModels } from '../hosted/backends';
import { restHosted } from '../hosted/hosted';
import { machineLink } from '../machines/link';
import { shells } from '../machines/shells';
import { agentsOf, broadcastAgents, roomInfo } from '../rooms/info';
import { putOut } from '../rooms/people';
import { drives, requireActive, requireRoomRole } from '../rooms/room';
import { type SeatRow, seatOf, seatsOf } from '../rooms/seat';
import { seatMachine } from '../rooms/seat-machine';
import { runEngine } from '../runs/engine';
import { roomChannel, toChannel } from '../runs/messages';
import { addAgent, agentLabel, newAgent, readScope, requireFreeScope } from './add-agent';
import { serveRoomRuns, setStatus, workEnded } from './agent-runs';
import { questionTools } from './ask-questions';
import { chatCommands } from './commands';
import { afterWork, integrateAgent, settleIntegrations } from './integrate';
import { teamTools } from './tools';

const modelId = z.string().trim().min(1).max(200);
const agentId = z.string().nullish();

const roomParams = z.object({ id: z.string() });
const seatParams = z.object({ id: z.string(), agentId: z.string() });
type RoomRequest = { Params: z.infer<typeof roomParams> };
type SeatRequest = { Params: z.infer<typeof seatParams> };

/** A room's agents: adding them, their messages and runs, and everything that ends their work. */
export const roomAgents: Feature = {
  name: 'room-agents',
  migrations: [],
  register(api, ctx) {
    const { db } = ctx;
    serveRoomRuns(ctx);
    roomTools(ctx).push(teamTools(ctx), questionTools(ctx));
    settleIntegrations(ctx);
    workEnded(ctx).push((seat, end) => afterWork(ctx, seat, end));
    chatCommands(ctx).set('integrate', {
      anytime: false,
      run: async ({ person, room, seat }) => void (await integrateAgent(ctx, person, room.id, seat.id)),
    });

    /** The room as the person sees it now, after whatever was changed. */
    const info = (person: { id: string }, roomId: string) => roomInfo(ctx, requireRoomRole(db, person, roomId, 'read'));
    const tell = (roomId: string) => toChannel(ctx, roomChannel(roomId));
    const mayDirect = (person: { id: string }, roomId: string, agentId: string) => {
      const access = requireRoomRole(db, person, roomId, 'read');
      const drivesAgent = drives(db, person.id, agentId);
      return mayInRoom('direct', { ...access, controlMode: access.room.control_mode, drivesAgent });
    };

    /** Ends all that goes on in a room and shows everyone out. The agents keep their seats. */
    function stop(roomId: string, status: 'stopped' | 'archived'): void {
      transaction(ctx, () => {
        runEngine(ctx).abort(roomId);
        db.prepare('UPDATE rooms SET status = ? WHERE id = ?').run(status, roomId);
        db.prepare('UPDATE seats SET driver_id = NULL WHERE room_id = ?').run(roomId);
        forgetAllowedTools(db, roomId);
        putOut(ctx, roomId, null, 'Session stopped');
      });
      shells(ctx).endIn(roomId);
      for (const { runtime, machine_id } of seatsOf(db, roomId)) {
        if (runtime === 'cloud' && machine_id) restHosted(ctx, machine_id);
      }
    }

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
        for (const { id } of own) runEngine(ctx).abort(params.id, id);
        return reply.status(204).send();
      },
    );

    api.get<RoomRequest & { Querystring: { agentId?: string } }>(
      '/rooms/:id/models',
      async ({ person, params, query }) => {
        const { room } = requireRoomRole(db, person, params.id, 'read');
        const seat = query.agentId ? seatOf(db, params.id, query.agentId) : seatsOf(db, params.id).at(-1);
        if (!seat) return { models: [{ id: 'auto', displayName: 'Auto' }] };
        if (seat.runtime === 'cloud') return { models: await hostedModels(ctx, seat.backend) };
        const machine = seatMachine(db, seat, room);
        return machineLink(ctx).request(machine.id, 'worker:list-models', { backend: seat.backend });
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
          broadcastAgents(ctx, params.id);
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
      addAgent(ctx, person, params.id, body),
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
        broadcastAgents(ctx, params.id);
        return agentsOf(ctx, requireRoomRole(db, person, params.id, 'read').room).find(({ id }) => id === seat.id)!;
      },
    );
    api.post<SeatRequest>('/rooms/:id/agents/:agentId/stop', ({ person, params }, reply) => {
      requireRoomRole(db, person, params.id, 'manage');
      const seat: SeatRow = seatOf(db, params.id, params.agentId);
      transaction(ctx, () => {
        runEngine(ctx).abort(params.id, seat.id);
        setStatus(ctx, params.id, seat.id, 'stopped');
        db.prepare('UPDATE seats SET driver_id = NULL WHERE id = ?').run(seat.id);
        broadcastAgents(ctx, params.id);
      });
      shells(ctx).endIn(params.id, seat.id);
      if (seat.runtime === 'cloud' && seat.machine_id) restHosted(ctx, seat.machine_id);
      return reply.status(204).send();
    });

    api.post<SeatRequest>('/rooms/:id/agents/:agentId/integrate', ({ person, params }) =>
      integrateAgent(ctx, person, params.id, params.agentId),
    );
  },
};
