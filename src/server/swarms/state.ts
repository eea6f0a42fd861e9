import { isTerminalSwarmStatus } from '../../common/swarms';
import type { Database } from '../core/database';
import { mayRunJobsOn } from '../jobs/rights';
import { machineById } from '../machines/machine';
import { roleIn } from '../workspaces/workspace-of';
import { agentsOf } from './agent';
import { openCyclesOf } from './cycle';
import type { SwarmState } from './schedule';
import type { SwarmRow } from './swarm';
import { taskHeadsOf } from './task';
import { wakesOf } from './wake';

/** Why no cycle can run where the swarm is, as whom it runs; null while one can. Choosing another place mends each. */
export function obstacleOf(db: Database, { status, runner_id, org_id, machine_id }: SwarmRow): string | null {
  if (isTerminalSwarmStatus(status)) return null;
  if (!runner_id || !roleIn(db, org_id, runner_id)) return 'Whoever ran the swarm is no longer in the workspace.';
  if (!machine_id || mayRunJobsOn(db, runner_id, org_id, machine_id)) return null;
  return machineById(db, machine_id)
    ? 'Whoever runs the swarm may no longer use its machine.'
    : 'The machine that the swarm ran on was removed.';
}

export const loadState = (db: Database, swarm: SwarmRow): SwarmState => ({
  swarm,
  agents: agentsOf(db, swarm.id),
  tasks: taskHeadsOf(db, swarm.id),
  wakes: wakesOf(db, swarm.id),
  busy: openCyclesOf(db, swarm.id).map(({ agent_id }) => agent_id),
  obstacle: obstacleOf(db, swarm),
});
