/** How machines are put into words and in order. */

import { AGENT_BACKENDS, AGENT_TOOLS } from '../../../common/agent-tools';
import type { AgentToolInfo } from '../../../common/worker';
import type { Machine } from '../../../common/workspaces';
import { formatDate } from '../../lib/format-date';
import { type ModelProvider, resolveAgentBackendProvider } from '../logos/model-provider-logo';
import { machineVisibilityLabel } from './machines';

/** A tool of a machine's report with its name and mark. A newer server may tell of tools that aren't known here. */
export function toolFace({ id, label }: Pick<AgentToolInfo, 'id' | 'label'>): { name: string; logo: ModelProvider } {
  // An id that fits no known backend leaves `backend` undefined; the label from the machine's own
  // report then serves as the name.
  const backend = AGENT_BACKENDS.find((backend) => AGENT_TOOLS[backend].id === id);
  return { name: backend ? AGENT_TOOLS[backend].name : label, logo: resolveAgentBackendProvider(backend) };
}

export type MachineStatus = 'online' | 'busy' | 'offline';

export const STATUS_TEXT: Record<MachineStatus, string> = {
  online: 'text-success-text',
  busy: 'text-warning-text',
  offline: 'text-muted',
};

/**
 * Being offline outweighs running work: a machine that is offline with 2 active runs is 'offline',
 * not 'busy'.
 */
export function machineStatus({ online, activeRuns }: Pick<Machine, 'online' | 'activeRuns'>): MachineStatus {
  if (!online) return 'offline';
  return activeRuns > 0 ? 'busy' : 'online';
}

function clientLabel({ client, os }: Pick<Machine, 'client' | 'os'>): string {
  if (client !== 'desktop') return 'CLI worker';
  return os === 'darwin' ? 'Nuvra for Mac' : 'Nuvra desktop app';
}

export const connectionLabel = (machine: Pick<Machine, 'client' | 'os' | 'headless'>): string =>
  machine.headless ? 'Server · CLI service' : clientLabel(machine);

export function accessLabel({ visibility, canManage, memberIds }: Machine): string {
  // Only a manager is told who was chosen.
  if (visibility === 'selected' && !canManage) return 'Selected people';
  return machineVisibilityLabel(visibility, memberIds.length);
}

export function timeAgo(time: number, now = Date.now()): string {
  // A time ahead of this clock gives a negative difference, which is held at 0 and so reads "just
  // now".
  const seconds = Math.max(0, Math.round((now - time) / 1000));
  if (seconds < 45) return 'just now';
  // Each unit is rounded from the one before it, and the limit is checked after rounding. So 3570
  // seconds become 60 minutes, which fail the test below and read "1h ago", never "60m ago".
  const minutes = Math.round(seconds / 60);
  if (minutes < 60) return `${minutes}m ago`;
  const hours = Math.round(minutes / 60);
  if (hours < 24) return `${hours}h ago`;
  const days = Math.round(hours / 24);
  if (days < 30) return `${days}d ago`;
  return formatDate(time);
}

export function expiresIn(time: number, now = Date.now()): string {
  // Here the unit is picked by the seconds before they are rounded, unlike in timeAgo: 3570
  // seconds read "60m" and 84,600 read "24h". A time that has passed counts as 0 and still reads
  // "1m".
  const seconds = Math.max(0, Math.round((time - now) / 1000));
  if (seconds < 3600) return `expires in ${Math.max(1, Math.round(seconds / 60))}m`;
  if (seconds < 86_400) return `expires in ${Math.round(seconds / 3600)}h`;
  return `expires in ${Math.round(seconds / 86_400)}d`;
}

export function statusLine(machine: Machine): string {
  if (!machine.online) return `Offline · last seen ${timeAgo(machine.lastSeenAt)}`;
  return machine.activeRuns > 0 ? `Online · ${machine.activeRuns} running` : 'Online · idle';
}

/**
 * The mode 'busy' puts the least loaded machine first, and 'free' the one with the most free disk
 * space.
 */
export type MachineSort = 'recent' | 'free' | 'busy';

/**
 * A machine without a disk report gets -1, so that it comes after one that reported a full disk
 * with 0 bytes free.
 */
const freeBytes = ({ stats }: Machine) => stats?.disk?.freeBytes ?? -1;
/**
 * A limit of 0 counts as fully loaded, which also keeps the division from giving NaN or Infinity.
 * With 3 runs of 4 the load is 0.75.
 */
const load = ({ activeRuns, maxConcurrent }: Machine) => (maxConcurrent > 0 ? activeRuns / maxConcurrent : 1);

/** This computer first, then those that are online, each by the chosen measure. */
export function sortMachines(
  list: readonly Machine[],
  thisMachineId?: string | null,
  mode: MachineSort = 'recent',
): Machine[] {
  const isThis = ({ id }: Machine) => Number(id === thisMachineId);
  // The sort works on a copy, as it would otherwise reorder the caller's list. Each `||` goes on
  // to the next measure only when the one before is a tie (0), so 'recent' falls straight through
  // to lastSeenAt.
  return [...list].sort(
    (a, b) =>
      isThis(b) - isThis(a) ||
      Number(b.online) - Number(a.online) ||
      (mode === 'free' ? freeBytes(b) - freeBytes(a) : mode === 'busy' ? load(a) - load(b) : 0) ||
      b.lastSeenAt - a.lastSeenAt,
  );
}
