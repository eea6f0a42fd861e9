import type { Swarm, SwarmAgent, SwarmSnapshot } from '../../common/swarms';
import type { ServerContext } from '../core/app';
import type { Database } from '../core/database';
import { perServer } from '../core/per-server';
import { hashCode } from '../core/secrets';
import { TaggedJson } from '../core/tagged-json';
import { isMissed } from '../runs/watch-runs';
import { agentsOf } from './agent';
import { artifactsOf } from './artifact';
import { openCyclesOf } from './cycle';
import { eventsOf } from './event';
import { critiquesOf, hypothesesOf } from './hypothesis';
import { ledgerOf } from './ledger';
import { postsJson } from './post';
import { obstacleOf } from './state';
import { swarmById, swarmRecord } from './swarm';
import { taskHeadsOf, taskRecord, tasksOf } from './task';

const MAX_EVENTS = 500;
const MAX_CACHED = 16;

export function agentRecords(db: Database, { id, machineId, machineName }: Swarm): SwarmAgent[] {
  const cycles = openCyclesOf(db, id);
  const held = taskHeadsOf(db, id).filter(({ status }) => status === 'claimed');
  return agentsOf(db, id).map((agent) => {
    const runStartedAt = cycles.find(({ agent_id }) => agent_id === agent.id)?.started_at ?? undefined;
    return {
      id: agent.id,
      role: agent.role,
      label: agent.label,
      brief: agent.brief || undefined,
      status: agent.state !== 'ready' ? agent.state : runStartedAt ? 'running' : 'idle',
      backend: agent.backend,
      modelId: agent.model_id,
      machineId,
      machineName,
      cycles: agent.cycles,
      spentUsd: agent.spent_usd,
      runStartedAt,
      lastCycleAt: agent.last_cycle_at ?? undefined,
      lastError: agent.last_error ?? undefined,
      currentTaskId: held.find(({ owner_id }) => owner_id === agent.id)?.id,
      spawnedBy: agent.spawned_by ?? undefined,
      createdAt: agent.created_at,
    };
  });
}

/** The snapshot's JSON up to its last post; `canEdit` follows, the only part that depends on who asks. */
function assemble(db: Database, swarm: Swarm): Buffer[] {
  const { id } = swarm;
  const parts: Omit<SwarmSnapshot, 'posts' | 'canEdit'> = {
    swarm,
    agents: agentRecords(db, swarm),
    tasks: tasksOf(db, id).map(taskRecord),
    hypotheses: hypothesesOf(db, id),
    critiques: critiquesOf(db, id),
    ledger: ledgerOf(db, id),
    artifacts: artifactsOf(db, id),
    events: eventsOf(db, id, MAX_EVENTS),
  };
  return [Buffer.from(`${JSON.stringify(parts).slice(0, -1)},"posts":[`), postsJson(db, id)];
}

/** By swarm, the one that was asked for last at the end. */
const cacheOf = perServer(() => new Map<string, { version: string; json: Buffer[] }>());

export function snapshotOf(ctx: ServerContext, id: string, canEdit: boolean): TaggedJson<SwarmSnapshot> {
  const obstacle = obstacleOf(ctx.db, swarmById(ctx.db, id)!) ?? undefined;
  const record = swarmRecord(ctx.db, id);
  const { updatedAt, creatorName, runnerName, machineId, machineName } = record;
  const isMachineAway = !obstacle && machineId !== undefined && isMissed(ctx, machineId);
  const swarm = { ...record, obstacle, isMachineAway };
  const version = hashCode(
    JSON.stringify([id, updatedAt, creatorName, runnerName, machineName, obstacle, isMachineAway]),
  );
  return new TaggedJson(`${version}${+canEdit}`, () => {
    const cache = cacheOf(ctx);
    const known = cache.get(id);
    const json = known?.version === version ? known.json : assemble(ctx.db, swarm);
    cache.delete(id);
    cache.set(id, { version, json });
    if (cache.size > MAX_CACHED) cache.delete(cache.keys().next().value!);
    return Buffer.concat([...json, Buffer.from(`],"canEdit":${canEdit}}`)]);
  });
}
