// @vitest-environment jsdom
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { ChatMessage } from '../../../common/chat';
import type { Answer } from '../../../common/room-events';
import { message } from '../../testing/room-server';
import { createOutbox } from './outbox';
import { EMPTY_ROOM, type RoomSocketState } from './room-state';

let state: RoomSocketState;
let outbox: ReturnType<typeof createOutbox>;
/** What has gone out, as agent, text and id, with the server's answers. */
let out: [agentId: string | undefined, text: string, id: string | undefined][];
let answers: Answer[];
const onEmpty = vi.fn();

beforeEach(() => {
  vi.useFakeTimers();
  state = { ...EMPTY_ROOM, takesMessageIds: true };
  [out, answers] = [[], []];
  const sendPlove = (text: string, agentId?: string, extras: { id?: string } = {}, answer?: Answer) => {
    out.push([agentId, text, extras.id]);
    answers.push(answer!);
  };
  const change = (change: Partial<RoomSocketState>) => Object.assign(state, change);
  outbox = createOutbox(() => state, change, { sendPlove, sendSpaceMessage: vi.fn() }, onEmpty.mockClear());
});
afterEach(() => void vi.useRealTimers());

const connect = () => outbox.handlers['room-snapshot']();
function send(...agentIds: string[]) {
  const onEnd = vi.fn();
  const messages = agentIds.map((agentId) => ({ id: `to ${agentId}`, agentId, text: 'Go', extras: {} }));
  outbox.send({ userId: 'me', messages, onEnd });
  return { onEnd };
}
const back = (agentIds: string[], isInDoubt: boolean, reason?: string) => ({
  messages: agentIds.map((agentId) => expect.objectContaining({ agentId })),
  isInDoubt,
  ...(reason && { reason: new Error(reason) }),
});
const said = (more: Partial<ChatMessage>) =>
  message('msg', 5, { role: 'user', senderUserId: 'me', content: 'Go', agentId: 'a', ...more });

test('each message goes out with every new line until it is answered, and only what is refused comes back', () => {
  const { onEnd } = send('a', 'b');
  vi.advanceTimersByTime(1000);
  expect([out, state.sending.map(({ id }) => id)]).toEqual([[], ['to a', 'to b']]);
  connect();
  answers[0]!(null);
  outbox.disconnected();
  connect();
  expect(out).toEqual([
    ['a', 'Go', 'to a'],
    ['b', 'Go', 'to b'],
    ['b', 'Go', 'to b'],
  ]);
  answers[2]!('b is busy');
  expect(onEnd).toHaveBeenCalledExactlyOnceWith(back(['b'], false, 'b is busy'));
  expect([onEmpty.mock.calls.length, state.sending]).toEqual([1, []]);
});

test('what the room shows with the new line has arrived, however long that was away, and stands there once', () => {
  connect();
  const { onEnd } = send('a');
  outbox.disconnected();
  vi.setSystemTime(Date.now() + 8 * 3_600_000);
  state.messages = [said({ id: 'to a' })];
  connect();
  expect([onEnd.mock.calls, out.length, state.sending]).toEqual([[[null]], 1, []]);
});

test('what the room has shown doesn’t come back, also where an earlier server refuses the command in it', () => {
  connect();
  const { onEnd } = send('a');
  outbox.handlers['chat-message'](said({ id: 'another’s' }));
  expect(onEnd).not.toHaveBeenCalled();
  outbox.handlers['chat-message'](said({ id: 'to a' }));
  expect(onEnd).toHaveBeenCalledExactlyOnceWith(null);
  answers[0]!('The push was refused.');
  expect(onEnd).toHaveBeenCalledOnce();
});

test.each([
  ['the line stays away for two minutes', false, () => vi.advanceTimersByTime(122_000)],
  [
    'the laptop has slept, and the line is back at once',
    false,
    () => {
      vi.setSystemTime(Date.now() + 8 * 3_600_000);
      connect();
    },
  ],
  ['it went out before, and the line stays away', true, () => vi.advanceTimersByTime(122_000)],
])('no order goes out by itself the next morning: %s', (_, wasOut, pass) => {
  if (wasOut) connect();
  const { onEnd } = send('a');
  outbox.disconnected();
  pass();
  connect();
  expect(onEnd).toHaveBeenCalledExactlyOnceWith(back(['a'], wasOut, 'There was no connection for two minutes.'));
  expect(out).toHaveLength(wasOut ? 1 : 0);
});

test.each([
  ['who leaves', () => outbox.leave(), undefined],
  ['whose line stays away', () => vi.advanceTimersByTime(92_000), 'There was no connection for two minutes.'],
])('%s has all back that was on its way', (_, pass, reason) => {
  connect();
  const first = send('a');
  outbox.disconnected();
  vi.advanceTimersByTime(30_000);
  const second = send('a');
  pass();
  expect(first.onEnd).toHaveBeenCalledExactlyOnceWith(back(['a'], true, reason));
  expect(second.onEnd).toHaveBeenCalledExactlyOnceWith(back(['a'], reason === undefined, reason));
});

test('an older server gets no ids and nothing twice: one’s own words count as arrived, and the rest may have', () => {
  state.takesMessageIds = false;
  connect();
  const [first, second, third] = [send('a'), send('a'), send('b')];
  expect(out[0]).toEqual(['a', 'Go', undefined]);
  outbox.handlers['chat-message'](said({ senderUserId: 'other' }));
  outbox.handlers['chat-message'](said({}));
  expect([first, second].map(({ onEnd }) => onEnd.mock.calls)).toEqual([[[null]], []]);
  outbox.handlers.error('a is busy', 'plove-message');
  expect(second.onEnd).toHaveBeenCalledExactlyOnceWith(back(['a'], false, 'a is busy'));
  outbox.disconnected();
  connect();
  expect(third.onEnd).toHaveBeenCalledExactlyOnceWith(back(['b'], true, 'This may have arrived.'));
  expect(out).toHaveLength(3);
});
