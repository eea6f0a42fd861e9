import { describe, expect, test } from 'vitest';
import type { ChatMessage } from '../../../common/chat';
import type { MemoryReceipt } from '../../../common/memory';
import {
  busyOrbState,
  type ChatItem,
  coalesceTurns,
  collectTurnDiffStats,
  groupMessages,
  itemKey,
  matchReceipts,
  sameItems,
} from './timeline';

let clock = 0;
const message = (id: string, fields: Partial<ChatMessage>): ChatMessage => {
  clock += 1000;
  return { id, roomId: 'r', ts: clock, agentId: 'a', role: 'assistant', content: '', status: 'done', ...fields };
};
const user = (id: string) => message(id, { role: 'user', content: 'Do it', agentId: 'a' });
const reply = (id: string, fields: Partial<ChatMessage> = {}) => message(id, { content: 'Done.', ...fields });
const tool = (id: string, fields: Partial<ChatMessage> = {}) =>
  message(id, { role: 'tool', toolName: 'Bash', content: 'ls', ...fields });
const thought = (id: string, fields: Partial<ChatMessage> = {}) => message(id, { thinking: 'Hmm', ...fields });
const todos = (id: string, fields: Partial<ChatMessage> = {}) =>
  tool(id, { toolName: 'TodoWrite', todos: [{ id: '1', content: 'Test', status: 'pending' }], ...fields });

/** Items in short: "[t1 (h1)]" is a group with a call and a thought, "{…}" a turn, "r1*" a reply that keeps its thinking. */
function sketch(items: ChatItem[]): string {
  return items
    .map((item): string => {
      switch (item.type) {
        case 'turn':
          return `{${sketch(item.items)}}`;
        case 'tools':
          return `[${item.entries.map(({ type, message: { id } }) => (type === 'tool' ? id : `(${id})`)).join(' ')}]`;
        default:
          return item.message.thinking ? `${item.message.id}*` : item.message.id;
      }
    })
    .join(' ');
}

const timeline = (messages: ChatMessage[]) => sketch(coalesceTurns(groupMessages(messages)));

test.each<[string, ChatMessage[], string]>([
  ['a thought between calls', [tool('t1'), thought('h'), tool('t2')], '{[t1 (h) t2]}'],
  ['a thought that no call follows', [thought('h'), reply('r')], 'r'],
  ['a reply that still thinks stays when somebody posts', [thought('h', { status: 'streaming' }), user('u')], 'h* u'],
  ['thinking goes to the calls before', [tool('t'), reply('r', { thinking: 'Hmm' })], '{[t (r)] r}'],
  ['thinking goes to the calls after', [reply('r', { thinking: 'Hmm' }), tool('t')], '{r [(r) t]}'],
  ['a streaming reply keeps it', [tool('t'), reply('r', { thinking: 'Hmm', status: 'streaming' })], '{[t] r*}'],
  ['another agent keeps it', [tool('t'), reply('r', { thinking: 'Hmm', agentId: 'b' })], '{[t]} r*'],
  ['a thought with a visual is no mere thought', [thought('h', { ui: { spec: { root: 'x', elements: {} } } })], 'h*'],
  ['a question and its answer', [user('u'), reply('r')], 'u r'],
  ['to-dos and a reply', [todos('d'), reply('r')], '{d r}'],
  ['to-dos alone', [todos('d')], 'd'],
  ['only the newest list of each agent', [todos('d1'), todos('e', { agentId: 'b' }), todos('d2')], 'e d2'],
  ['two agents', [tool('t'), reply('r', { agentId: 'b' })], '{[t]} r'],
  ['a plan parts turns', [tool('t1'), reply('p', { planStatus: 'pending' }), tool('t2')], '{[t1]} p {[t2]}'],
])('%s', (_what, messages, expected) => expect(timeline(messages)).toBe(expected));

test('what did not change is drawn no second time', () => {
  const messages = [user('u'), tool('t'), reply('r', { thinking: 'Hmm' })];
  const before = groupMessages(messages);
  expect(sameItems(before, groupMessages([...messages]))).toBe(true);
  expect(sameItems(before, groupMessages(messages.with(1, { ...messages[1]!, status: 'error' })))).toBe(false);
});

describe('memories of a reply', () => {
  const receipt = (id: string, createdAt: number, agentId?: string) =>
    ({ id, createdAt, agentId, titles: [] }) as unknown as MemoryReceipt;

  test('a reply gets the newest receipt of its agent, and each receipt goes to one', () => {
    const first = reply('r1');
    const second = reply('r2');
    const items = coalesceTurns(groupMessages([user('u1'), first, user('u2'), second]));
    const found = matchReceipts(items, [
      receipt('late', first.ts + 2500, 'a'),
      receipt('early', first.ts + 500, 'a'),
      receipt('of another agent', first.ts, 'b'),
      receipt('of nobody', first.ts),
      receipt('of a later run', second.ts + 3001, 'a'),
    ]);
    expect([...found].map(([key, { id }]) => [key, id])).toEqual([['r1', 'late']]);
  });
});

test.each<[string, ChatMessage[], string]>([
  ['nothing', [user('u')], 'working'],
  ['a search', [tool('t', { toolName: 'Grep', status: 'streaming' })], 'searching'],
  ['an edit', [tool('t', { toolName: 'Edit', status: 'streaming' })], 'shaping'],
  ['a command', [tool('t', { toolName: 'Shell', status: 'streaming' })], 'solving'],
  ['a reply', [tool('t', { status: 'streaming' }), reply('r', { status: 'streaming' })], 'composing'],
  ['a reply without words yet', [thought('h', { status: 'streaming' })], 'working'],
])('at work on %s', (_what, messages, state) => expect(busyOrbState(messages)).toBe(state));

test('a turn counts each changed file once and all its lines, but nothing that was taken back', () => {
  const patch = (path: string) =>
    `diff --git a/${path} b/${path}\n--- a/${path}\n+++ b/${path}\n@@ -1 +1,2 @@\n-a\n+b\n+c`;
  const items = groupMessages([
    tool('t1', { diffPatch: patch('one.ts') }),
    tool('t2', { diffPatch: patch('one.ts') }),
    tool('t3', { diffPatch: '@@ -1 +0,0 @@\n-gone' }),
    tool('t4'),
    tool('t5', { diffPatch: patch('two.ts'), reverted: true }),
  ]);
  expect(collectTurnDiffStats(items)).toEqual({ files: 2, added: 4, removed: 3 });
  expect(items.map(itemKey)).toEqual(['tools-t1']);
});
