import { AGENT_TOOLS } from '../../common/agent-tools';
import type { ParsedSwarmPlace } from '../../common/api/swarms';
import type { SwarmStatus } from '../../common/swarms';
import type { Person, ServerContext } from '../core/app';
import { repositoryOnGithub } from '../github/repository';
import { type JobRow, undeliveredJobsOf } from '../jobs/job';
import { placeOfWork, whereWorkIs } from '../jobs/place-row';
import { requireJobRights } from '../jobs/rights';
import { deliverFromAfar } from '../jobs/transitions';
import { isAway } from '../machines/away';
import { machineById, machineName } from '../machines/machine';
import { type AgentRow, agentsOf, updateAgent, workersOf } from './agent';
import { delivers } from './branches';
import { cycleById, openCyclesOf, updateCycle } from './cycle';
import { changeSwarm } from './engine';
import { addSwarmEvent } from './event';
import { retireWorker } from './retire';
import { cancelCycles, continueSwarm } from './status';
import { liveSwarmIds, type SwarmRow, swarmById, updateSwarm } from './swarm';
import { isAtTaskOf } from './task';
import { wakeOrchestrator } from './wake';

/** All that the swarm knows stays. Whoever chooses the place answers for it, so the agents run as this person. */
export function changePlace(ctx: ServerContext, person: Person, swarm: SwarmRow, place: ParsedSwarmPlace): void {
  const { db } = ctx;
  const { id } = swarm;
  const { backend, machineId: machine_id } = place;
  requireJobRights(db, person.id, swarm.org_id, machine_id);
  if (place.dropsRepository && swarm.repo_url) dropRepository(ctx, person, swarm);
  // Their reasons stay, so they begin again at the new place.
  cancelCycles(ctx, id, { machine_id });
  const tool = { backend, model_id: place.modelId || 'auto' };
  updateSwarm(db, id, { ...tool, machine_id, runner_id: person.id, wait_reason: null });
  for (const agent of agentsOf(db, id)) {
    // What kept them from running was perhaps the old place.
    const fresh = { state: 'ready', failures: 0, backoffs: 0, retry_at: 0 } as const;
    if (agent.state !== 'retired') updateAgent(db, agent.id, { ...tool, ...fresh });
  }
  const where = machine_id ? `on ${machineName(ctx, machine_id)}` : 'in the cloud';
  addSwarmEvent(db, id, 'place_changed', `${AGENT_TOOLS[backend].name} ${where}, chosen by ${person.name}`);
  for (const agent of agentsOf(db, id)) fetchFinished(ctx, agent, (job) => job.machine_id !== machine_id);
}

/**
 * What the agent had finished where the swarm isn't any more is delivered from there, since another run would be paid for
 * again. What couldn't be delivered already is tried again only with a new place.
 */
function fetchFinished(ctx: ServerContext, agent: AgentRow, isWanted: (job: JobRow) => boolean): void {
  const { db } = ctx;
  const { id, swarm_id, label } = agent;
  const job = undeliveredJobsOf(db, { owner_id: swarm_id, agent_id: id }).find((each) => {
    const cycle = cycleById(db, each.id);
    return isWanted(each) && cycle?.has_called && isAtTaskOf(db, cycle);
  });
  if (!job || !delivers(agent) || !deliverFromAfar(ctx, job)) return;
  const how = isAway(ctx, job.machine_id)
    ? `. Its work is still ${whereWorkIs(ctx, placeOfWork(db, job)!)}. Once that is back, it is delivered without another run.`
    : ', so its work is delivered without another run.';
  addSwarmEvent(db, swarm_id, 'delivery_resumed', `@${label} had finished${how}`, id);
  // Its agent waits for that, but not for a machine that is away, nor if it has begun anew.
  const isAtWork = openCyclesOf(db, swarm_id).some(({ agent_id }) => agent_id === id);
  if (!isAtWork && !isAway(ctx, job.machine_id)) updateCycle(db, job.id, { started_at: Date.now(), ended_at: null });
}

/** For a machine that is back, on which swarms had been that go on elsewhere. */
export function fetchFinishedOn(ctx: ServerContext, machineId: string): void {
  const { db } = ctx;
  if (!db.open) return;
  const since = machineById(db, machineId)?.created_at ?? 0;
  // What failed is tried again where the machine had been removed, and was set up anew since.
  const isWanted = ({ machine_id, step, ended_at }: JobRow) =>
    machine_id === machineId && (step === 'cancelled' || ended_at! < since);
  for (const swarmId of liveSwarmIds(db)) {
    if (swarmById(db, swarmId)!.machine_id === machineId) continue;
    const agents = agentsOf(db, swarmId).filter(({ id }) =>
      undeliveredJobsOf(db, { owner_id: swarmId, agent_id: id }).some(isWanted),
    );
    if (agents.length === 0) continue;
    changeSwarm(ctx, swarmId, () => {
      for (const agent of agents) fetchFinished(ctx, agent, isWanted);
    });
  }
}

/** Without it nothing can be built, so the swarm is back at its research. */
function dropRepository(ctx: ServerContext, person: Person, { id, repo_url, paused_in, status }: SwarmRow): void {
  const { db } = ctx;
  for (const worker of workersOf(db, id)) if (delivers(worker)) retireWorker(ctx, worker);
  updateSwarm(db, id, { repo_url: null, starting_ref: null, phase: 'research', head: 0, approval_note: null });
  const isOver = (status: SwarmStatus | null) => status === 'awaiting_approval' || status === 'building';
  if (isOver(paused_in)) updateSwarm(db, id, { paused_in: 'researching' });
  if (isOver(status)) continueSwarm(ctx, swarmById(db, id)!, 'researching');
  const text = `${person.name} has the swarm go on without its repository ${repositoryOnGithub(repo_url!) ?? repo_url}.`;
  addSwarmEvent(db, id, 'repository_dropped', text);
  wakeOrchestrator(db, id, `${text} Nothing can be built any more: it ends with its report.`);
}
