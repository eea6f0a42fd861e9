import type { Machine } from '../../../common/workspaces';
import { cloudBackendName } from './agent-backends';
import { machineHasBackend, outdatedTool } from './machines';

/** A run target is a machine's id, or null for the cloud. */
export function runTargetLabel(
  machineId: string | null | undefined,
  machines: readonly Machine[] | null,
  fallbackName?: string | null,
): string {
  if (!machineId) return 'Cloud';
  return machines?.find(({ id }) => id === machineId)?.name || fallbackName || 'Machine';
}

/** Why a machine can't take a run of the backend, else "". */
export function unavailable(machine: Machine, backend: string): string {
  if (!machine.online) return 'Offline';
  if (machineHasBackend(machine, backend)) return '';
  return outdatedTool(machine, backend) || `${cloudBackendName(backend)} isn't installed`;
}
