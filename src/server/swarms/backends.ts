import { AGENT_BACKENDS, AGENT_TOOLS } from '../../common/agent-tools';
import type { AgentBackendKind, AgentToolInfo } from '../../common/worker';
import type { ServerContext } from '../core/app';
import { hasBackend, whyNotHosted } from '../hosted/backends';
import { keysOf } from '../keys/backend-keys';
import { machineById } from '../machines/machine';
import type { SwarmRow } from './swarm';

async function isSetUp(ctx: ServerContext, swarm: SwarmRow, backend: AgentBackendKind): Promise<boolean> {
  // The caller runs on it, or has been spawned by who does.
  if (backend === swarm.backend) return true;
  if (swarm.machine_id) {
    const tools: AgentToolInfo[] = JSON.parse(machineById(ctx.db, swarm.machine_id)?.agents ?? '[]');
    return hasBackend(tools, backend, swarm.repo_url !== null);
  }
  const hasKey =
    AGENT_TOOLS[backend].hasFreeModels || keysOf(ctx, backend, swarm.runner_id!, swarm.org_id).some(({ key }) => key);
  return hasKey && !(await whyNotHosted(ctx, backend));
}

/** The agent tools that are set up where the swarm runs. */
export async function backendsOf(ctx: ServerContext, swarm: SwarmRow): Promise<AgentBackendKind[]> {
  const found = await Promise.all(AGENT_BACKENDS.map((backend) => isSetUp(ctx, swarm, backend)));
  return AGENT_BACKENDS.filter((_, at) => found[at]);
}
