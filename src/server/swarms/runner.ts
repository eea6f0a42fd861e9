import { isActiveSwarmStatus } from '../../common/swarms';
import type { ServerContext } from '../core/app';
import { isOpen } from '../github/read-pull-request';
import { requireRepository } from '../jobs/git-failure';
import type { JobRow } from '../jobs/job';
import type { JobEvent, JobOwner } from '../jobs/owner';
import { isFromAfar } from '../jobs/place-row';
import { agentById } from './agent';
import { delivers } from './branches';
import { type CycleRow, completionOf, cycleById, updateCycle } from './cycle';
import { chargeRun, endCycle, pauseForSetup } from './end-cycle';
import { changeSwarm } from './engine';
import { addSwarmEvent } from './event';
import { headOnGithub, latestPull, noticeOutsidePush } from './outside-push';
import { briefOf } from './prompt';
import { swarmById, updateSwarm } from './swarm';
import { isAtTaskOf, taskHeldBy } from './task';

/** Each cycle is a job; this turns what becomes of it into the swarm's books. */
export const swarmRunner = (ctx: ServerContext): JobOwner => ({
  groupLimit: (swarmId) => swarmById(ctx.db, swarmId)?.max_running ?? 1,
  nameOf: (job) => `@${agentById(ctx.db, job.agent_id)!.label}`,
  restartsLostRuns: true,
  mergesBranches: (job) => delivers(agentById(ctx.db, job.agent_id)!),
  isScratch: (job) => !delivers(agentById(ctx.db, job.agent_id)!),

  onLeftovers(swarmId, left) {
    if (!swarmById(ctx.db, swarmId)) return false;
    changeSwarm(ctx, swarmId, () => {
      if ('stays' in left) addSwarmEvent(ctx.db, swarmId, 'folder_stays', left.stays);
      else for (const branch of left.branches) addSwarmEvent(ctx.db, swarmId, 'unfinished_work_pushed', branch);
    });
    return true;
  },

  async brief(job) {
    const { db } = ctx;
    const swarm = swarmById(db, job.owner_id)!;
    const agent = agentById(db, job.agent_id)!;
    // Better now than after an hour of work that can't be pushed.
    if (delivers(agent)) await requireRepository(ctx, job);
    if (agent.role === 'orchestrator') await noticeOutsidePush(ctx, swarm);
    if (agent.role === 'verifier') updateCycle(db, job.id, { head_sha: await headOnGithub(ctx, swarm) });
    return briefOf(ctx, job);
  },

  async delivery(job) {
    const { db } = ctx;
    const swarm = swarmById(db, job.owner_id)!;
    const agent = agentById(db, job.agent_id)!;
    if (swarm.phase !== 'build' || !delivers(agent)) return null;
    const cycle = cycleById(db, job.id)!;
    // Finished at a former place, and done again since at the present one.
    if (isFromAfar(db, job) && !isAtTaskOf(db, cycle)) return null;
    const task = taskHeldBy(db, agent);
    const completion = completionOf(cycle);
    const commitMessage = task?.title ?? swarm.title;
    if (agent.role !== 'integrator') return { commitMessage };
    const former = await latestPull(ctx, swarm);
    if (!completion || completion.taskId !== task?.id) return { commitMessage };
    // After a merge, what is new needs another one. Where people have closed it, that is for them to open.
    const opens = !completion.failed && former?.state !== 'closed';
    // An open one says what was found last, also without a change or when that is a failure.
    if (!opens && !(former && isOpen(former))) return { commitMessage };
    const mergedSha = former?.state === 'merged' ? former.headSha : undefined;
    const text = { title: swarm.title, body: completion.resultMd, replaces: swarm.pr_text ?? '', isRevised: true };
    return { commitMessage, pullRequest: { ...text, mergedSha } };
  },

  onEvent(job, event) {
    if (event.kind === 'activity') return;
    const cycle = cycleById(ctx.db, job.id);
    // Its swarm is being deleted.
    if (cycle) changeSwarm(ctx, cycle.swarm_id, () => record(ctx, cycle, job, event));
  },
});

function record(ctx: ServerContext, cycle: CycleRow, job: JobRow, event: JobEvent): void {
  const { db } = ctx;
  const { id, swarm_id: swarmId, agent_id: agentId } = cycle;
  const swarm = swarmById(db, swarmId)!;
  switch (event.kind) {
    case 'end':
      endCycle(ctx, cycle, job, event);
      break;
    case 'waiting':
      recordWait(ctx, cycle, job, event);
      break;
    case 'started':
      updateCycle(db, id, { started_at: Date.now() });
      // A machine that is always full is told of once; one that was away, or GitHub, each time.
      if (!job.heard_reasons || swarm.wait_reason !== 'machine_full') updateSwarm(db, swarmId, { wait_reason: null });
      break;
    case 'delayed': {
      const kind = job.step === 'delivering' ? 'delivery_delayed' : 'capacity_backoff';
      addSwarmEvent(db, swarmId, kind, event.text, agentId);
      // It doesn't wait for a former place that is away: the agent goes on where the swarm is.
      if (isFromAfar(db, job) && job.machine_id) updateCycle(db, id, { ended_at: Date.now() });
      break;
    }
    case 'pushed':
      // Comes once, however often the delivery is tried.
      if (agentById(db, agentId)!.role === 'integrator') updateSwarm(db, swarmId, { head: swarm.head + 1 });
      break;
    case 'left_out':
      addSwarmEvent(db, swarmId, event.kind, event.text, agentId);
  }
}

function recordWait(ctx: ServerContext, cycle: CycleRow, job: JobRow, wait: Extract<JobEvent, { kind: 'waiting' }>) {
  const { db } = ctx;
  const { reason, text } = wait;
  const swarm = swarmById(db, cycle.swarm_id)!;
  updateCycle(db, cycle.id, { started_at: null });
  if (reason === 'interrupted') {
    chargeRun(db, cycle, job.run_id);
    // The run that follows has to say for itself that the work is finished, unless it only has that pushed.
    if (!job.worked_run_id) updateCycle(db, cycle.id, { completion: null });
    addSwarmEvent(db, swarm.id, 'cycle_interrupted', text, cycle.agent_id);
  } else if (reason === 'unpushed') {
    chargeRun(db, cycle, job.run_id);
    addSwarmEvent(db, swarm.id, 'delivery_refused', text, cycle.agent_id);
  } else if (reason === 'tool_missing') {
    pauseForSetup(ctx, swarm, cycle.agent_id, text);
  } else if (reason !== 'group_full' && reason !== swarm.wait_reason && isActiveSwarmStatus(swarm.status)) {
    updateSwarm(db, swarm.id, { wait_reason: reason });
    addSwarmEvent(db, swarm.id, 'capacity_backoff', text);
  }
}
