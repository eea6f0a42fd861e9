import { describe, expect, test } from 'vitest';
import type { ChatMessage } from '../../../common/chat';
import {
  mergeServerWindow,
  messagesOf,
  placeMessage,
  replaceMessages,
  replaceWithCompleteHistory,
  updateMessage,
} from './message-list';

const at = (id: string, ts: number, more: Partial<ChatMessage> = {}): ChatMessage => ({
  ...{ id, ts, roomId: 'r', role: 'assistant', content: id },
  ...more,
});
const ids = (messages: ChatMessage[]) => messages.map(({ id }) => id).join(' ');
const held = [at('a', 100), at('b', 200), at('c', 300)];

describe('an update of a message', () => {
  const thought = at('m', 1, { thinking: 'hm' });
  test.each<[string, Partial<ChatMessage>, Partial<ChatMessage>]>([
    ['keeps the thought when it brings a blank one', { thinking: ' \n' }, { thinking: 'hm' }],
    ['brings another thought', { thinking: 'aha' }, { thinking: 'aha' }],
    ['keeps the text that it lacks', { content: undefined }, { content: 'm' }],
  ])('%s', (_, update, expected) => {
    expect(updateMessage(thought, { ...at('m', 1), ...update })).toMatchObject(expected);
  });

  test('that says nothing new leaves the same object', () => {
    const full = at('m', 1, { todos: [{ id: 't', content: 'Do', status: 'pending' }] });
    expect(updateMessage(full, structuredClone(full))).toBe(full);
    expect(updateMessage(full, { ...structuredClone(full), todos: [] })).not.toBe(full);
  });
});

test.each<[string, ChatMessage[], string]>([
  ['a window joins by id, equal times by the characters of the ids', [at('c', 300), at('Z', 200)], 'a Z b c'],
  ['an empty window changes nothing', [], 'a b c'],
])('%s', (_, server, expected) => {
  expect(ids(mergeServerWindow(held, server))).toBe(expected);
});

test.each<[string, ChatMessage[], string]>([
  ['a whole history drops what it lacks, but for what came after it', [at('n', 50), at('m', 200)], 'n m c'],
  ['an empty one drops everything', [], ''],
])('%s', (_, server, expected) => {
  expect(ids(replaceWithCompleteHistory(held, server))).toBe(expected);
});

test('fields that only the held copy has survive a whole history', () => {
  const [message] = replaceWithCompleteHistory([at('a', 1, { diffPatch: '+1' })], [at('a', 1, { content: 'new' })]);
  expect(message).toMatchObject({ content: 'new', diffPatch: '+1' });
});

test.each<[string, ChatMessage, string]>([
  ['a new message stands behind all of its time', at('A', 200), 'a b A c'],
  ['the newest one at the end', at('d', 300), 'a b c d'],
  ['the oldest one in front', at('d', 50), 'd a b c'],
  ['a known one in its place', at('b', 200, { content: 'new' }), 'a b c'],
])('%s', (_, message, expected) => {
  const next = placeMessage(held, message);
  expect(ids(next)).toBe(expected);
  expect(next.find(({ id }) => id === message.id)).toEqual(message);
});

test('the server’s records take the place of ours as they are', () => {
  const next = replaceMessages([at('a', 1), at('b', 2, { thinking: 'hm' })], [at('b', 2), at('0', 2), at('c', 3)]);
  expect(ids(next)).toBe('a b 0 c');
  expect(next[1]).not.toHaveProperty('thinking');
});

test('what no row could be drawn from is left out of a list from outside', () => {
  const whole = { id: 'a', roomId: 'r', ts: 1, role: 'user', content: '' };
  expect(messagesOf([whole, null, 'text', { ...whole, ts: 'now' }, { ...whole, content: null }, {}])).toEqual([whole]);
  expect(messagesOf(null)).toEqual([]);
});
