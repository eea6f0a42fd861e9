import { z } from 'zod';
import { newAgent } from '../../common/api/room-agents';
import { agentTool, type RoomToolSet } from '../agent-tools/tools';
import { prepareRepo } from '../agent-workspace/prepared-repos';
import type { Person, ServerContext } from '../core/app';
import { machineFor } from '../machines/machine';
import { addAgent } from '../room-agents/add-agent';
import { messageAgent } from '../room-agents/messaging';
import { handedOnBy, hasBegun } from '../room-agents/tools';
import { requireRoomRole, roomAccess } from '../rooms/room';
import { type SeatRow, seatOf } from '../rooms/seat';
import { automationOf } from '../runs/automation-terms';
import { runEngine } from '../runs/engine';
import type { RunRow } from '../runs/run';
import { addBatchItem, failItem, isSpawnedAgent, requireRoomInBatch, setItemAgent } from './batch';
import { pickupSettings } from './settings';
import { spawnerOf } from './spawner';

/** A new agent with the caller's tool, model and machine, in a clone of its own where the caller has a repository. */
async function addHelper(ctx: ServerContext, person: Person, orgId: string, caller: SeatRow, label: string) {
  const { repo_url: repoUrl, runtime } = caller;
  const startingRef = caller.starting_ref ?? '';
  const machine = runtime === 'local' ? machineFor(ctx.db, person, caller.machine_id ?? '') : null;
  // Before there is an agent that would stand idle.
  if (machine) runEngine(ctx).requireMachine(machine, person.id);
  const clone = machine && repoUrl && (await prepareRepo(ctx, machine, { repoUrl, startingRef, orgId }));
  const wanted = newAgent.parse({
    label,
    backend: caller.backend,
    modelId: caller.model_id,
    runtime,
    authMode: caller.auth_mode,
    ...(machine ? { machineId: machine.id, repoPath: clone || caller.repo_path } : { repoUrl, startingRef }),
  });
  return addAgent(ctx, person, caller.room_id, wanted);
}

export function workerTool(ctx: ServerContext): RoomToolSet {
  const { db } = ctx;

  const isFor = ({ org_id, room_id, agent_id, person_id, details }: RunRow) =>
    !automationOf({ details }) &&
    pickupSettings(db, org_id).allowAgentSpawn &&
    !isSpawnedAgent(db, agent_id) &&
    person_id !== null &&
    roomAccess(db, { id: person_id }, room_id)?.canManage === true;

  const spawnWorker = agentTool({
    name: 'plove_spawn_worker',
    description:
      'Adds a helper agent to this session, with your tool, model and machine, and starts it on a task. It knows only what you write, so write all that it needs.',
    input: z.object({ label: newAgent.shape.label, task: z.string().trim().min(1) }),
    effect: 'change',
    async call(caller, { label, task }) {
      const { person, batch } = spawnerOf(ctx, caller);
      requireRoomRole(db, person, caller.roomId, 'manage');
      const extras = handedOnBy(ctx, caller);
      requireRoomInBatch(db, batch);
      // It holds its place in the batch while the clone is made.
      const itemId = addBatchItem(db, batch, { title: label, outcome: 'spawned' });
      try {
        const helper = await addHelper(ctx, person, caller.orgId, seatOf(db, caller.roomId, caller.agentId), label);
        setItemAgent(db, itemId, helper);
        // One that begins with a slash would be a command of the helper's tool.
        await messageAgent(ctx, person, caller.roomId, helper.id, `Your task:\n\n${task}`, extras);
        // Another agent may have the wanted name.
        return `${hasBegun(ctx, caller, helper.id)} Read how far it is with plove_read_chat.`;
      } catch (error) {
        failItem(db, itemId);
        throw error;
      }
    },
  });

  return {
    origins: ['room'],
    isFor,
    tools: [spawnWorker],
    instructions: 'For a part of the work that can be done beside yours, start a helper agent with plove_spawn_worker.',
  };
}
