import { BACKEND_NAMES } from '../../common/backend-names';
import type { AgentBackendKind, AgentToolInfo } from '../../common/worker';
import type { ServerContext } from '../core/app';
import { hasBackend, whyNotHosted } from '../hosted/backends';
import { keysOf } from '../keys/backend-keys';
import { machineById } from '../machines/machine';
import type { SwarmRow } from './swarm';

export const BACKENDS = Object.keys(BACKEND_NAMES) as AgentBackendKind[];

async function isSetUp(ctx: ServerContext, swarm: SwarmRow, backend: AgentBackendKind): Promise<boolean> {
  // The caller runs on it, or has been spawned by who does.
  if (backend === swarm.backend) return true;
  if (swarm.machine_id) {
    const tools: AgentToolInfo[] = JSON.parse(machineById(ctx.db, swarm.machine_id)?.agents ?? '[]');
    return hasBackend(tools, backend);
  }
  // OpenCode has free models.
  const hasKey = backend === 'opencode' || keysOf(ctx, backend, swarm.creator_id!, swarm.org_id).some(({ key }) => key);
  return hasKey && !(await whyNotHosted(ctx, backend));
}

/** The agent tools that are set up where the swarm runs. */
export async function backendsOf(ctx: ServerContext, swarm: SwarmRow): Promise<AgentBackendKind[]> {
  const found = await Promise.all(BACKENDS.map((backend) => isSetUp(ctx, swarm, backend)));
  return BACKENDS.filter((_, at) => found[at]);
}
