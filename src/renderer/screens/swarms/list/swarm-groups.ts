/*
 * Sorts swarms into the groups of the list and words the summary line.
 */
import { isActiveSwarmStatus, isTerminalSwarmStatus, type Swarm, swarmPause } from '../../../../common/swarms';
import { counted } from '../../../lib/counted';

const needsPerson = ({ status, stopReason }: Swarm) =>
  status === 'awaiting_approval' || (status === 'paused' && swarmPause(stopReason)?.needsPerson === true);

export const isLive = ({ status }: Swarm): boolean => isActiveSwarmStatus(status);

/**
 * The order of the keys is both the order of the groups and their precedence. A paused swarm that
 * needs a person also fits 'Paused & drafts', but lands in 'Needs you' because that is tested
 * first.
 */
const HOLDS = {
  'Needs you': needsPerson,
  Running: isLive,
  'Paused & drafts': ({ status }: Swarm) => status === 'draft' || status === 'paused',
  Finished: ({ status }: Swarm) => isTerminalSwarmStatus(status),
};
export const SWARM_GROUPS = Object.keys(HOLDS) as (keyof typeof HOLDS)[];

/**
 * Undefined if no group holds the swarm.
 */
export const swarmGroupOf = (swarm: Swarm) => SWARM_GROUPS.find((group) => HOLDS[group](swarm));

export function swarmsSummary(swarms: Swarm[]): string {
  if (swarms.length === 0) {
    return 'Teams of agents that research a hard problem for hours — and build it once you approve';
  }
  const all = counted(swarms.length, 'swarm');
  const live = swarms.filter(isLive).length;
  // A swarm without runningAgents adds 0.
  const agents = swarms.reduce((sum, { runningAgents = 0 }) => sum + runningAgents, 0);
  return live > 0 ? `${all} · ${live} running · ${counted(agents, 'agent')} active` : all;
}
