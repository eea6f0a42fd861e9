/*
 * Boils a swarm snapshot down to the figures that the stats strip and the tab bar show, so that
 * both count alike.
 */
import type { SwarmSnapshot } from '../../../../common/swarms';

export type SwarmCounts = ReturnType<typeof swarmCounts>;

/** Retired agents, cancelled tasks and rejected hypotheses don't count. */
export function swarmCounts({ agents, tasks, hypotheses, artifacts, posts }: SwarmSnapshot) {
  // Both hypothesis figures come from this list, so critiqued can't exceed hypotheses and their
  // ratio stays within 1.
  const standing = hypotheses.filter(({ status }) => status !== 'rejected');
  return {
    running: agents.filter(({ status }) => status === 'running').length,
    agents: agents.filter(({ status }) => status !== 'retired').length,
    tasksDone: tasks.filter(({ status }) => status === 'done').length,
    tasks: tasks.filter(({ status }) => status !== 'cancelled').length,
    hypotheses: standing.length,
    critiqued: standing.filter(({ critiques }) => critiques > 0).length,
    artifacts: artifacts.length,
    posts: posts.length,
  };
}
