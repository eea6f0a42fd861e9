import type { ServerContext } from '../core/app';
import { openJobsOf } from '../jobs/job';
import { releasePlaces } from '../jobs/place';
import { cancelJob } from '../jobs/transitions';
import { type AgentRow, updateAgent } from './agent';
import { addSwarmEvent } from './event';
import type { TaskRow } from './task';
import { releaseTask } from './task-steps';

/** For good. Answers the task that it held, which is pending again. */
export function retireWorker(ctx: ServerContext, worker: AgentRow): TaskRow | undefined {
  const { db } = ctx;
  const { id, swarm_id: swarmId, label } = worker;
  updateAgent(db, id, { state: 'retired' });
  const task = releaseTask(db, worker);
  releasePlaces(ctx, swarmId, id);
  for (const job of openJobsOf(db, swarmId)) if (job.agent_id === id) cancelJob(ctx, job.id);
  addSwarmEvent(db, swarmId, 'agent_retired', `@${label} was retired`, id);
  return task;
}
