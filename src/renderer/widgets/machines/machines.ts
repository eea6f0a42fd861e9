/** What a machine's record tells: its tools, its system, its disk. */
import { AGENT_TOOLS, type AgentToolId, knownBackend, tooOldText } from '../../../common/agent-tools';
import type { Machine, MachineVisibility } from '../../../common/workspaces';
import { lookUp } from '../../lib/look-up';

const GIB = 1024 ** 3;
const LOW_DISK_BYTES = 5 * GIB;
const CRITICAL_DISK_BYTES = 2 * GIB;

/** The tool that runs the work of an agent backend. */
export const machineToolForBackend = (backend: string): AgentToolId => AGENT_TOOLS[knownBackend(backend)].id;

/** A machine that hasn't told its tools yet is taken to have them all. */
export function machineHasBackend({ agents }: Pick<Machine, 'agents'>, backend: string): boolean {
  const tool = machineToolForBackend(backend);
  return (
    agents.length === 0 || agents.some(({ id, installed, tooOld }) => id === tool && installed && tooOld !== 'to run')
  );
}

/** Whether its agents work with the workspace's keys alone, and with nobody's sign-in there. */
export const usesTeamKeys = ({ kind, keyPolicy }: Pick<Machine, 'kind' | 'keyPolicy'>): boolean =>
  kind === 'team' && keyPolicy === 'team_keys';

/** What to do about a machine's tool that is too old for the backend, or to ask before it acts; "" when it isn't. */
export function outdatedTool({ agents }: Pick<Machine, 'agents'>, backend: string): string {
  const { id, name } = AGENT_TOOLS[knownBackend(backend)];
  return tooOldText(name, agents.find((tool) => tool.id === id) ?? {});
}

const OS_LABELS: Record<string, string> = { darwin: 'macOS', linux: 'Linux', win32: 'Windows' };
export const machineOsLabel = (os: string): string => lookUp(OS_LABELS, os) ?? 'Unknown OS';

export function machineVisibilityLabel(visibility: MachineVisibility, memberCount = 0): string {
  if (visibility === 'admins') return 'Admins only';
  if (visibility === 'selected') return memberCount === 1 ? '1 person' : `${memberCount} people`;
  return 'Everyone in the workspace';
}

type Reporting = Pick<Machine, 'stats'>;

export function diskStatus({ stats }: Reporting): 'ok' | 'low' | 'critical' | 'unknown' {
  const free = stats?.disk?.freeBytes;
  if (free === undefined) return 'unknown';
  if (free < CRITICAL_DISK_BYTES) return 'critical';
  return free < LOW_DISK_BYTES ? 'low' : 'ok';
}

/** From 0 to 1, or null without a report. */
export function diskUsedFraction({ stats }: Reporting): number | null {
  const disk = stats?.disk;
  return disk && disk.totalBytes > 0 ? Math.min(1, Math.max(0, disk.usedBytes / disk.totalBytes)) : null;
}

const UNITS = ['B', 'KB', 'MB', 'GB', 'TB', 'PB'];
const isAmount = (value: number | null | undefined): value is number =>
  typeof value === 'number' && Number.isFinite(value) && value > 0;

export function formatBytes(bytes: number | null | undefined): string {
  if (!isAmount(bytes)) return '—';
  let value = bytes;
  let unit = 0;
  for (; value >= 1024 && unit < UNITS.length - 1; unit += 1) value /= 1024;
  const text = value >= 100 || unit === 0 ? Math.round(value) : (Math.round(value * 10) / 10).toFixed(1);
  return `${text} ${UNITS[unit]}`;
}

export function formatUptime(seconds: number | null | undefined): string {
  if (!isAmount(seconds)) return '—';
  const days = Math.floor(seconds / 86_400);
  const hours = Math.floor((seconds % 86_400) / 3600);
  const minutes = Math.floor((seconds % 3600) / 60);
  if (days > 0) return `${days}d ${hours}h`;
  return hours > 0 ? `${hours}h ${minutes}m` : `${Math.max(1, minutes)}m`;
}
