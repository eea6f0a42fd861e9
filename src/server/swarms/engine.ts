import { MINUTE_MS } from '../../common/durations';
import { isActiveSwarmStatus } from '../../common/swarms';
import type { ServerContext } from '../core/app';
import { perServer } from '../core/per-server';
import { alarm, every } from '../core/timers';
import { afterCommit, transaction } from '../core/transaction';
import type { NewJob } from '../jobs/job';
import { releasePlaces } from '../jobs/place';
import { addJob, resumeDelivery } from '../jobs/transitions';
import { agentById, updateAgent } from './agent';
import { branchOf, delivers, reviewsBuild } from './branches';
import { swarmClock } from './clock';
import { dollars } from './cost';
import { cycleById, insertCycle, updateCycle } from './cycle';
import { addSwarmEvent } from './event';
import { MAX_CYCLES, type NextStep, nextStep, type Turn } from './schedule';
import { loadState } from './state';
import { cancelCycles, cancelWaitingCycles, endSwarm, followMachine, pauseSwarm } from './status';
import { liveSwarmIds, type SwarmRow, swarmById, touchSwarm, updateSwarm } from './swarm';
import { isAtTaskOf, taskById, taskHeldBy } from './task';
import { claimTask } from './task-steps';
import { wakeOrchestrator } from './wake';

/** Among the jobs that wait for the same machine: that of an issue of medium priority. */
const JOB_PRIORITY = 2;
/** How soon a swarm is looked at again when the store took nothing, as with a full disk. */
const RETRY_MS = 1000;

const engineOf = perServer((ctx) => ({
  changing: new Set<string>(),
  /** When the first swarm has something to do. */
  dueAt: Number.POSITIVE_INFINITY,
  lookIn: alarm(ctx, () => lookAtSwarms(ctx)),
}));

/**
 * Every change of a swarm goes through here: it is stored in one transaction with all that the schedule makes of it.
 * A change within another, as when stopping ends a cycle, leaves the schedule to the outer one.
 */
export function changeSwarm<T>(ctx: ServerContext, id: string, change: () => T): T {
  const { changing } = engineOf(ctx);
  if (changing.has(id)) return change();
  return transaction(ctx, () => {
    changing.add(id);
    try {
      const result = change();
      advance(ctx, id);
      touchSwarm(ctx.db, id);
      return result;
    } finally {
      changing.delete(id);
    }
  });
}

function advance(ctx: ServerContext, id: string): void {
  for (;;) {
    const swarm = swarmById(ctx.db, id);
    if (!swarm) return;
    if (!isActiveSwarmStatus(swarm.status)) cancelWaitingCycles(ctx, id);
    updateSwarm(ctx.db, id, followMachine(ctx, swarm));
    const step = stepOf(ctx, id);
    if (step.kind === 'rest') {
      afterCommit(ctx, () => lookBy(ctx, step.until));
      return;
    }
    takeStep(ctx, swarm, step);
  }
}

const stepOf = (ctx: ServerContext, id: string): NextStep =>
  nextStep(loadState(ctx.db, swarmById(ctx.db, id)!), swarmClock(ctx).now());

function lookBy(ctx: ServerContext, time: number | null): void {
  const engine = engineOf(ctx);
  if (time === null || time >= engine.dueAt) return;
  engine.dueAt = time;
  engine.lookIn(time - swarmClock(ctx).now());
}

/** Asks the schedule without a change of the swarm's own. One that has nothing to do stays untouched. */
function look(ctx: ServerContext, id: string): void {
  try {
    const step = stepOf(ctx, id);
    const isInTime = Object.keys(followMachine(ctx, swarmById(ctx.db, id)!)).length === 0;
    if (step.kind === 'rest' && isInTime) lookBy(ctx, step.until);
    else changeSwarm(ctx, id, () => {});
  } catch (error) {
    console.error('[server] swarm', error);
    lookBy(ctx, swarmClock(ctx).now() + RETRY_MS);
  }
}

export function lookAtSwarms(ctx: ServerContext): void {
  engineOf(ctx).dueAt = Number.POSITIVE_INFINITY;
  for (const id of liveSwarmIds(ctx.db)) look(ctx, id);
}

/** From when the server listens it notes every minute that it is there. */
export function watchTime(ctx: ServerContext): void {
  const note = () => {
    // First they are given what has passed without it.
    lookAtSwarms(ctx);
    ctx.db.prepare('UPDATE swarms SET seen_at = ? WHERE started_at IS NOT NULL AND ended_at IS NULL').run(Date.now());
  };
  note();
  every(ctx, MINUTE_MS, note);
}

/** For a machine that has come or gone. */
export function lookAtSwarmsOn(ctx: ServerContext, machineId: string): void {
  if (!ctx.isOpen()) return;
  for (const id of liveSwarmIds(ctx.db)) if (swarmById(ctx.db, id)!.machine_id === machineId) look(ctx, id);
}

const WRAP_UP = 'Wrap up: cancel what can be spared, and have the report written and verified with what is known.';

function takeStep(ctx: ServerContext, swarm: SwarmRow, step: Exclude<NextStep, { kind: 'rest' }>): void {
  const { db } = ctx;
  const { id } = swarm;
  const spend = `${dollars(swarm.spent_usd)} of the budget of ${dollars(swarm.budget_usd)} is spent.`;
  switch (step.kind) {
    case 'start':
      startCycle(ctx, swarm, step);
      break;
    case 'warn': {
      const isBudget = step.about === 'budget';
      const text = isBudget ? spend : 'Nine tenths of the time until the deadline are gone.';
      updateSwarm(db, id, isBudget ? { warned_budget: swarm.budget_usd } : { warned_deadline: swarm.deadline_at });
      addSwarmEvent(db, id, `${step.about}_warning`, text);
      wakeOrchestrator(db, id, `${text} ${WRAP_UP}`, step.about);
      break;
    }
    case 'pause_for_budget':
      addSwarmEvent(db, id, 'limit_budget', spend);
      pauseSwarm(ctx, swarm, 'budget', `${spend} Raise it to let the swarm go on.`);
      break;
    case 'stop': {
      const text = step.reason === 'deadline' ? 'The deadline has passed.' : `The swarm has run ${MAX_CYCLES} cycles.`;
      addSwarmEvent(db, id, `limit_${step.reason}`, text);
      endSwarm(ctx, swarm, { status: 'stopped', reason: step.reason, text });
      break;
    }
    case 'pause_for_place':
      addSwarmEvent(db, id, 'needs_place', step.sentence);
      cancelCycles(ctx, id);
      pauseSwarm(ctx, swarm, 'needs_place', `${step.sentence} Choose another place to run, and it goes on from here.`);
      break;
    default:
      // A step that changes nothing would be asked for again without end.
      step satisfies never;
  }
}

function startCycle(ctx: ServerContext, swarm: SwarmRow, { agentId, taskId }: Turn): void {
  const { db } = ctx;
  const { id, head, repo_url } = swarm;
  const agent = agentById(db, agentId)!;
  if (taskId) claimTask(db, taskById(db, id, taskId)!, agentId);
  if (swarm.status === 'planning' && agent.role !== 'orchestrator') updateSwarm(db, id, { status: 'researching' });
  // What its earlier checks left in the folder would keep that from being brought up to date.
  if (reviewsBuild(swarm, agent) && agent.head !== head) releasePlaces(ctx, id, agentId);
  const wanted: NewJob = {
    origin: 'swarm',
    org_id: swarm.org_id,
    person_id: swarm.runner_id!,
    owner_id: id,
    agent_id: agentId,
    backend: agent.backend,
    model_id: agent.model_id,
    machine_id: swarm.machine_id,
    repo_url,
    starting_ref: swarm.starting_ref,
    branch: repo_url && branchOf(swarm, agent),
    not_before: Date.now(),
    priority: JOB_PRIORITY,
    group_id: id,
    time_limit_ms: cycleMinutes(agent) * MINUTE_MS,
  };
  // Whichever tool did it. For a new task its folder still has the work, which is pushed with that of the next run.
  const resumed = taskId ? null : resumeDelivery(ctx, wanted, ({ id }) => isAtTaskOf(db, cycleById(db, id)!));
  if (resumed) {
    updateCycle(db, resumed, { started_at: Date.now(), ended_at: null });
    const text = `@${agent.label} had finished, so its work is delivered without another run.`;
    addSwarmEvent(db, id, 'delivery_resumed', text, agentId);
    return;
  }
  const task_id = taskHeldBy(db, agent)?.id ?? null;
  updateAgent(db, agentId, { head });
  const jobId = addJob(ctx, wanted);
  insertCycle(db, { id: jobId, swarm_id: id, agent_id: agentId, number: agent.cycles + 1, task_id, head });
}

export const cycleMinutes = (agent: Parameters<typeof delivers>[0]) => (delivers(agent) ? 60 : 20);
