/** What a person is told about their rights in a room; the rights themselves stand in the table that the server has too. */
import { mayInRoom } from '../../../common/room-rights';
import type { ControlMode, RoomRole } from '../../../common/rooms';

const ROLES: Record<RoomRole, { label: string; description: string }> = {
  owner: { label: 'Host', description: 'Full control — manage agents, invites, and settings' },
  editor: { label: 'Editor', description: 'Can plove agents according to the room control mode' },
  viewer: { label: 'Viewer', description: 'Can watch chat, diffs, and presence — cannot plove' },
};

/** Who has no role that we know may watch at most. */
const roleTexts = (role: RoomRole | undefined) => (role && ROLES[role]) ?? ROLES.viewer;
export const roomRoleLabel = (role: RoomRole | undefined): string => roleTexts(role).label;
export const roomRoleDescription = (role: RoomRole | undefined): string => roleTexts(role).description;

const CONTROL_MODES: Record<ControlMode, { label: string; description: string }> = {
  open: { label: 'Open collaboration', description: 'Any editor can message agents' },
  driver: { label: 'Driver enforced', description: 'Only the current driver (or host) can message agents' },
  host: { label: 'Host only', description: 'Only the host can message agents' },
};

const modeTexts = (mode: ControlMode | undefined) => (mode && CONTROL_MODES[mode]) ?? CONTROL_MODES.host;
export const controlModeLabel = (mode: ControlMode | undefined): string => modeTexts(mode).label;
export const controlModeDescription = (mode: ControlMode | undefined): string => modeTexts(mode).description;

/** How somebody stands towards one agent. */
export interface PloveStanding {
  role: RoomRole | undefined;
  controlMode: ControlMode;
  isDrivingAgent: boolean;
}

/** Whether this role is offered to ask for control of agents. */
export const canRequestDrive = (role: RoomRole | undefined): boolean => role === 'owner' || role === 'editor';

/** Whether the person may message that agent. A manager has no more than their role gives here. */
export function canPloveWithRole({ role, controlMode, isDrivingAgent }: PloveStanding): boolean {
  if (!role) return false;
  return mayInRoom('direct', { role, controlMode, canManage: false, drivesAgent: isDrivingAgent });
}

/** Why the composer is locked; null when it isn't. */
export function ploveDeniedReason(standing: PloveStanding): string | null {
  if (canPloveWithRole(standing)) return null;
  if (!standing.role || standing.role === 'viewer') return 'Viewers cannot plove agents';
  if (standing.controlMode === 'host') return 'Only the host can plove in host-only mode';
  if (standing.controlMode === 'driver') return 'Request control to plove this agent';
  return 'You do not have permission to plove this agent';
}
