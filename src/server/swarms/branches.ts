import type { AgentRow } from './agent';
import type { SwarmRow } from './swarm';

export const swarmBranch = ({ id }: SwarmRow) => `nuvra/swarm-${id.slice(-8)}`;

/** Whether the agent's work is pushed. Such agents exist only once a person has approved the build. */
export const delivers = ({ role }: Pick<AgentRow, 'role'>) => role === 'engineer' || role === 'integrator';

/** Whether the agent looks at what was built, in a checkout of the newest head. */
export const reviewsBuild = ({ phase }: SwarmRow, { role }: AgentRow) =>
  phase === 'build' && (role === 'verifier' || role === 'synthesizer');

/** The branch of the agent's checkout; only an engineer's and the integrator's ever leave it. */
export const branchOf = (swarm: SwarmRow, agent: AgentRow) =>
  agent.role === 'integrator' || reviewsBuild(swarm, agent)
    ? swarmBranch(swarm)
    : `${swarmBranch(swarm)}-${agent.label}`;
