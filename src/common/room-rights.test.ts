import { expect, test } from 'vitest';
import { mayInRoom, ROOM_RIGHTS, type RoomAction, type RoomStanding } from './room-rights';

const ACTIONS = Object.keys(ROOM_RIGHTS) as RoomAction[];
const standing = (more: Partial<RoomStanding>): RoomStanding => ({
  role: 'viewer',
  canManage: false,
  controlMode: 'open',
  drivesAgent: false,
  ...more,
});

test.each<[string, Partial<RoomStanding>, string]>([
  ['a viewer', {}, 'read'],
  ['an editor', { role: 'editor' }, 'read direct decide engage work'],
  ['an editor at the controls', { role: 'editor', drivesAgent: true }, 'read direct engage work'],
  ['an editor where only drivers direct', { role: 'editor', controlMode: 'driver' }, 'read decide engage work'],
  [
    'an editor who drives there',
    { role: 'editor', controlMode: 'driver', drivesAgent: true },
    'read direct engage work',
  ],
  ['an editor where only the host directs', { role: 'editor', controlMode: 'host' }, 'read decide engage work'],
  ['the host', { role: 'owner', canManage: true, controlMode: 'host', drivesAgent: true }, ACTIONS.join(' ')],
  ['an admin of the workspace who watches', { canManage: true }, 'read work manage'],
])('what %s may do', (_who, more, expected) => {
  expect(ACTIONS.filter((action) => mayInRoom(action, standing(more))).join(' ')).toBe(expected);
});
