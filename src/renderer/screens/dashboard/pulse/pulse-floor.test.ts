import { expect, it } from 'vitest';
import type { RoomListItem } from '../../../../common/rooms';
import { listedRoom, workingSeat } from '../../../testing/listed-room';
import { buildPulseFloor, filterClusters } from './pulse-floor';

const person = (userId: string, online = true) => ({ userId, name: userId, avatarUrl: null, online });
const memberPreview = [person('u'), person('v', false)];
const seats = [workingSeat('1', 'u')];

it.each<[string, Partial<RoomListItem>[], object]>([
  ['a stopped room', [{ status: 'stopped', seats, memberPreview }], { liveSessions: 0, available: 2, people: 2 }],
  ['two seats of one person', [{ seats: [...seats, workingSeat('2', 'u')] }], { load: 1, available: 1, people: 2 }],
  ['at work here, present there', [{ seats }, { memberPreview }], { load: 0, available: 1, people: 2 }],
  ['present in two rooms', [{ memberPreview }, { memberPreview }], { available: 2, people: 2 }],
  ['seats without a person', [{ seats: [workingSeat('1'), workingSeat('2')] }], { load: 0, available: 2, people: 4 }],
  ['approvals', [{ pendingApprovals: 2 }, { pendingApprovals: 1, status: 'stopped' }], { needsYou: 1 }],
])('counts %s', (_, rooms, stats) => {
  const floor = buildPulseFloor(
    rooms.map((fields, n) => listedRoom(`r${n}`, fields)),
    [person('u'), person('v'), person('v')],
  );
  expect(floor.stats).toMatchObject(stats);
});

it.each([
  ['all', ['c:', 'd:', 'b:Agent 2,u,a', 'a:u']],
  ['needs', ['c:', 'd:']],
  ['working', ['b:Agent 2,u']],
  ['available', ['b:a', 'a:u']],
] as const)('orders rooms and faces under the filter %s', (filter, shown) => {
  const { clusters } = buildPulseFloor([
    listedRoom('a', { memberPreview }),
    listedRoom('b', { seats: [...seats, workingSeat('2')], memberPreview: [person('a'), person('u')] }),
    listedRoom('d', { pendingApprovals: 1 }),
    listedRoom('c', { pendingApprovals: 1 }),
  ]);
  expect(filterClusters(clusters, filter).map(({ id, members }) => `${id}:${members.map(({ name }) => name)}`)).toEqual(
    shown,
  );
});
