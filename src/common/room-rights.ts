/** Who may do what in a room: one table for the pages, which explain it, and the server, which enforces it. */
import type { ControlMode, RoomRole } from './rooms';

type Right =
  | boolean
  /** Any editor in an open room, only who drives the agent in a "driver" room, nobody in a "host" room. */
  | 'by control mode'
  /** Nobody approves what an agent does under their own control. */
  | 'unless driving'
  /** A manager has no more than their room role gives. */
  | 'by role';

export type RoomAction = keyof typeof ROOM_RIGHTS;

/** A manager is the room's owner, or an owner or admin of its workspace who may open the room. */
export const ROOM_RIGHTS = {
  /** Everything in the room; posting in its spaces and acknowledging pings too. */
  read: { viewer: true, editor: true, owner: true, manager: true },
  /** Message agents, approve their plans, stop their runs. */
  direct: { viewer: false, editor: 'by control mode', owner: true, manager: 'by role' },
  /** Decide about tool calls that wait. */
  decide: { viewer: false, editor: 'unless driving', owner: true, manager: 'by role' },
  /** Ask for control of an agent, flag the room for review. */
  engage: { viewer: false, editor: true, owner: true, manager: 'by role' },
  /** Choose models and Cursor chats, use an agent's git and terminals. */
  work: { viewer: false, editor: true, owner: true, manager: true },
  /** Settings, people, invites, spaces and the agent seats themselves. */
  manage: { viewer: false, editor: false, owner: true, manager: true },
} as const satisfies Record<string, Record<RoomRole | 'manager', Right>>;

/** How somebody stands in a room, and towards the agent that an action is about. */
export interface RoomStanding {
  role: RoomRole;
  canManage: boolean;
  controlMode: ControlMode;
  drivesAgent: boolean;
}

export function mayInRoom(action: RoomAction, { role, canManage, controlMode, drivesAgent }: RoomStanding): boolean {
  const rights: Record<RoomRole | 'manager', Right> = ROOM_RIGHTS[action];
  if (canManage && rights.manager === true) return true;
  const right = rights[role];
  if (right === 'by control mode') return controlMode === 'open' || (controlMode === 'driver' && drivesAgent);
  if (right === 'unless driving') return !drivesAgent;
  return right === true;
}
