import type { Database } from '../core/database';
import { mayRunJobsOn } from '../jobs/rights';
import { roleIn } from '../workspaces/workspace-of';
import { agentsOf } from './agent';
import { openCyclesOf } from './cycle';
import type { SwarmState } from './schedule';
import type { SwarmRow } from './swarm';
import { taskHeadsOf } from './task';
import { wakesOf } from './wake';

/** Why no cycle can run as the swarm's creator any more; null while one can. */
export function obstacleOf(db: Database, { creator_id, org_id, machine_id }: SwarmRow): string | null {
  if (!creator_id || !roleIn(db, org_id, creator_id)) return 'The swarm’s creator is no longer in the workspace.';
  if (!machine_id || mayRunJobsOn(db, creator_id, org_id, machine_id)) return null;
  return 'The swarm’s machine was removed, or its creator may no longer use it.';
}

export const loadState = (db: Database, swarm: SwarmRow): SwarmState => ({
  swarm,
  agents: agentsOf(db, swarm.id),
  tasks: taskHeadsOf(db, swarm.id),
  wakes: wakesOf(db, swarm.id),
  busy: openCyclesOf(db, swarm.id).map(({ agent_id }) => agent_id),
  obstacle: obstacleOf(db, swarm),
});
