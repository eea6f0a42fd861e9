import { expect, test } from 'vitest';
import type { RoomServerEvents } from '../../../common/room-events';
import type { ReviewPing, RoomParticipant } from '../../../common/rooms';
import { agent } from '../../testing/room-server';
import { EMPTY_ROOM, ROOM_REDUCERS, type RoomSocketState, withChange } from './room-state';

type Events = Pick<RoomServerEvents, keyof typeof ROOM_REDUCERS>;
type Told = { [E in keyof Events]: [E, ...Parameters<Events[E]>] }[keyof Events];

function after(state: Partial<RoomSocketState>, ...events: Told[]): RoomSocketState {
  return events.reduce(
    (current, [event, ...args]) =>
      withChange(current, (ROOM_REDUCERS[event] as (...all: unknown[]) => null)(current, ...args)),
    withChange(EMPTY_ROOM, state),
  );
}

const ping = (id: string, status = 'open', note = ''): ReviewPing => ({
  ...{ id, status, note, actorUserId: 'u', actorName: 'Owner', targets: 'everyone', acks: [] },
});
const here = (socketId: string, more: Partial<RoomParticipant> = {}): RoomParticipant => ({
  ...{ socketId, userId: socketId, name: socketId, color: 'ion', role: 'editor', isDriver: false, drivingAgentIds: [] },
  ...more,
});

test.each<[string, Partial<RoomSocketState>, Told[], Partial<RoomSocketState>]>([
  [
    'a running agent says what it does, and its old error is gone',
    { agents: [agent('a')], errorByAgent: { a: 'Broke' }, agentError: 'Broke' },
    [['agent-status', 'a', 'running', ' Reading ']],
    { statusByAgent: { a: 'running' }, statusDetailByAgent: { a: 'Reading' }, errorByAgent: {}, agentError: '' },
  ],
  [
    'an error stays until the next run, also without a text of its own',
    { agents: [agent('a')] },
    [
      ['agent-status', 'a', 'error', 'Broke'],
      ['agent-status', 'a', 'error'],
      ['agent-status', 'a'],
    ],
    { statusByAgent: { a: 'idle' }, statusDetailByAgent: {}, errorByAgent: { a: 'Broke' }, agentError: 'Broke' },
  ],
  [
    'the error of a stopped agent is nobody’s any more',
    { agents: [agent('a')], errorByAgent: { a: 'Broke' }, agentError: 'Broke' },
    [['agent-status', 'a', 'stopped']],
    { errorByAgent: {}, agentError: '' },
  ],
  [
    'a stopped seat stays stopped while its status is shown',
    { agents: [agent('a', { status: 'stopped' })] },
    [['agent-status', 'a', 'running']],
    { agents: [agent('a', { status: 'stopped' })], statusByAgent: { a: 'running' } },
  ],
  [
    'a status without an agent is no agent’s',
    {},
    [['agent-status', 'running', 'Starting']],
    { statusByAgent: {}, statusDetailByAgent: {} },
  ],
  [
    'who types is listed once, without ourselves, until they stop or leave',
    { mySocketId: 'me' },
    [
      ['typing', { socketId: 'me', agentId: 'a', name: 'Me' }],
      ['typing', { socketId: 'x', agentId: 'a', name: 'X' }],
      ['typing', { socketId: 'x', agentId: 'a', name: 'X' }],
      ['typing', { socketId: 'x', agentId: 'b', name: 'X' }],
      ['typing', { socketId: 'y', agentId: 'b', name: 'Y' }],
      ['typing-stop', { socketId: 'x', agentId: 'b' }],
      ['presence', [here('x')]],
    ],
    { typingByAgent: { a: [{ socketId: 'x', agentId: 'a', name: 'X' }] } },
  ],
  [
    'pings: known ones keep their place, new ones come first, ended ones go',
    {},
    [
      ['room-pings', [ping('a'), ping('b'), ping('c', 'done')]],
      ['review-flagged', ping('d')],
      ['review-acked', ping('b', 'open', 'seen')],
      ['review-acked', ping('a', 'done')],
    ],
    { openPings: [ping('d'), ping('b', 'open', 'seen')] },
  ],
  [
    'a driver without a list of agents drives all of them',
    { mySocketId: 'me', agents: [agent('a'), agent('b')] },
    [['presence', [here('me', { isDriver: true, drivingAgentIds: undefined })]]],
    { drivingAgentIds: ['a', 'b'], amDriver: true },
  ],
  [
    'a driver with an empty list drives none and is one all the same',
    { mySocketId: 'me', agents: [agent('a')] },
    [['presence', [here('me', { isDriver: true })]]],
    { drivingAgentIds: [], amDriver: true },
  ],
  [
    'diffs and models belong to their agents',
    { agents: [agent('a')] },
    [
      ['diff-update', '+1', 'a'],
      ['model-updated', 'opus', 'a'],
      ['model-updated', 'auto'],
    ],
    { lastDiff: '+1', diffByAgent: { a: '+1' }, agents: [agent('a', { modelId: 'opus' })], modelId: 'auto' },
  ],
])('%s', (_, before, events, expected) => {
  expect(after(before, ...events)).toMatchObject(expected);
});

test('an event that says nothing new redraws nobody', () => {
  const running: Told = ['agent-status', 'a', 'running', 'Reading'];
  const state = after({ agents: [agent('a')], mySocketId: 'me' }, running, ['presence', [here('me')]]);
  expect(after(state, running)).toEqual(state);
  const again = after(state, running, ['presence', [here('me'), here('x')]]);
  for (const field of ['agents', 'statusByAgent', 'typingByAgent', 'drivingAgentIds'] as const) {
    expect(again[field]).toBe(state[field]);
  }
});
