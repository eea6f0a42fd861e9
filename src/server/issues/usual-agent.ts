import { type AgentBackendKind, MACHINE_BACKENDS } from '../../common/agent-tools';
import type { ServerContext } from '../core/app';
import { hasBackend, readyBackends } from '../hosted/backends';
import { mayRunJobsOn } from '../jobs/rights';
import { machinesOf } from '../machines/machine';
import { pickupSettings } from './settings';

/**
 * Who works on an issue for which nobody chooses an agent, as with an import: the workspace's default where that can
 * work. In a new workspace nothing is set up on this server, and a machine of the person's takes it, as in the composer.
 */
export async function usualAgent(
  ctx: ServerContext,
  person: { id: string },
  orgId: string,
): Promise<{ backend?: AgentBackendKind; machineId?: string | null }> {
  const settings = pickupSettings(ctx.db, orgId);
  const { machineId } = settings;
  if (machineId && mayRunJobsOn(ctx.db, person.id, orgId, machineId)) return { machineId };
  const { withKey, free } = await readyBackends(ctx, person.id, orgId);
  if (withKey.includes(settings.backend)) return {};
  if (withKey[0]) return { backend: withKey[0], machineId: null };
  const machines = machinesOf(ctx, person, orgId).filter(({ online }) => online);
  // One that is too old to ask comes last: the issue then says how to update it.
  for (const mustAsk of [true, false]) {
    for (const backend of MACHINE_BACKENDS) {
      const machine = machines.find(({ agents }) => hasBackend(agents, backend, mustAsk));
      if (machine) return { backend, machineId: machine.id };
    }
  }
  return free[0] ? { backend: free[0], machineId: null } : {};
}
