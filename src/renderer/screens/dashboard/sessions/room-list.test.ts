import { expect, it } from 'vitest';
import type { RoomListItem } from '../../../../common/rooms';
import { listedRoom, workingSeat } from '../../../testing/listed-room';
import { mergeRoomList, sessionGroupOf } from './room-list';

const list = (ids: string) => [...ids].map((id) => listedRoom(id));

it.each([
  ['', 'ba', 'ba'],
  ['ab', 'ba', 'ab'],
  ['ab', 'dcab', 'abdc'],
  ['abc', 'ca', 'ac'],
  ['ab', '', ''],
])('shows "%s" merged with "%s" as "%s"', (shown, next, merged) => {
  expect(mergeRoomList(list(shown), list(next))).toEqual(list(merged));
});

it.each<[Partial<RoomListItem>, boolean]>([
  [{}, false],
  [{ modelId: 'other', seats: [{ ...workingSeat('1', 'u'), focus: 'Tests' }] }, false],
  [{ pendingApprovals: 1 }, true],
  [{ agentBackends: ['codex'] }, true],
  [{ seats: [workingSeat('1', 'v')] }, true],
  [{ seats: [{ ...workingSeat('1', 'u'), waiting: true }] }, true],
])('replaces a room that changes by %j: %s', (change, isReplaced) => {
  const seats = [workingSeat('1', 'u')];
  const shown = [listedRoom('a'), listedRoom('b', { seats })];
  const merged = mergeRoomList(shown, [listedRoom('b', { seats, ...change }), listedRoom('a')]);
  expect([merged !== shown, merged[0] !== shown[0], merged[1] !== shown[1]]).toEqual([isReplaced, false, isReplaced]);
});

it.each<[Partial<RoomListItem>, string]>([
  [{ status: 'stopped', pendingApprovals: 1 }, 'archived'],
  [{ pendingApprovals: 1, workingAgents: 2 }, 'needs'],
  [{ seats: [{ ...workingSeat('1', 'u'), asks: true }], workingAgents: 2 }, 'needs'],
  [{ workingAgents: 2 }, 'working'],
  [{}, 'idle'],
])('groups %j under %s', (fields, group) => expect(sessionGroupOf(listedRoom('a', fields))).toBe(group));
