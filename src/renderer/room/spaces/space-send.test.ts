// @vitest-environment jsdom
import { expect, test } from 'vitest';
import { agent } from '../../testing/room-server';
import type { TargetRoom } from '../context/handoff';
import type { SpacePerson } from './space-context';
import { calledInVain, messagesForPost, type SpaceSendInput } from './space-send';

const ROOM: TargetRoom = {
  agents: [agent('Bolt'), agent('Patch'), agent('Busy'), agent('Old', { status: 'stopped' }), agent('C*[1]')],
  statusByAgent: { Busy: 'running' },
  myRole: 'editor',
  controlMode: 'open',
  drivingAgentIds: [],
};
const PEOPLE = [
  { userId: 'e', name: 'Editor' },
  { userId: 'p', name: 'Patch Keeper' },
  { userId: 'm1', name: 'Max' },
  { userId: 'm2', name: 'Max' },
] as SpacePerson[];
const handoff = { agentId: 'Bolt', messageId: 'm' };

const send = (text: string, more: Partial<SpaceSendInput> = {}, room = ROOM, spaceId = 'general') =>
  messagesForPost(room, PEOPLE, spaceId, { text, attachmentIds: [], ...more });

test.each<[string, Partial<SpaceSendInput>, string | string[]]>([
  ['Hello', {}, ['space: Hello']],
  ['@VORN: why?', {}, ['space: @Ardix why?']],
  ['@Ardixes unite', {}, ['space: @Ardixes unite']],
  ['@Ardix ,', {}, 'Add a question for @Ardix'],
  ['@Ardix why?', { threadAgentId: 'Bolt' }, ['space: @Ardix why?']],
  ['> @Bolt said\n> so\n\n@ardix why?', {}, ['space: > @Bolt said\n> so\n\n@Ardix why?']],
  ['> Said so\n\n@Ardix', {}, 'Add a question for @Ardix'],
  ['@Patch @Bolt, go', {}, ['Patch: go', 'Bolt: go']],
  ['ask @Patch', { threadAgentId: 'Bolt' }, ['Bolt: ask @Patch', 'Patch: ask @Patch']],
  ['Can @Patch go?', {}, ['Patch: Can Patch go?']],
  ['@Patch go, @Bolt stay', {}, ['Patch: @Patch go, @Bolt stay', 'Bolt: @Patch go, @Bolt stay']],
  ['@Old go', {}, ['space: @Old go']],
  ['@Patch Keeper look', {}, ['space: @Patch Keeper look']],
  ['Write `@Bolt` or\n```\n@Patch\n```', {}, ['space: Write `@Bolt` or\n```\n@Patch\n```']],
  ['@C\\*\\[1\\] go', {}, ['C*[1]: go']],
  ['@Bolt', {}, 'Add a message for @Bolt'],
  ['Lunch, @max?', {}, 'Several are named Max. Choose the one that you mean in the @ menu'],
  ['@Bolt', { attachmentIds: ['f'] }, ['Bolt: (attached files)']],
  ['@Bolt', { docIds: ['d'] }, ['Bolt: (attached docs)']],
  ['@Patch', { handoff }, ['Patch: Continue from this result.']],
  ['Go on', { handoff }, 'Mention an agent with @ to hand this reply to'],
  ['@Bolt @Busy go', {}, 'Busy is still working — wait for the reply or open the agent to stop it'],
])('%j with %j', (text, more, expected) => {
  const sent = send(text, more);
  expect(typeof sent === 'string' ? sent : sent.map(({ agentId, text }) => `${agentId}: ${text}`)).toEqual(expected);
});

test('a viewer posts, but not to agents', () => {
  const room = { ...ROOM, myRole: 'viewer' } as const;
  expect(send('Hello', {}, room)).toHaveLength(1);
  expect(send('@Bolt @Patch go', {}, room)).toBe("You can't message Bolt, Patch right now");
});

test.each<[string, Partial<SpaceSendInput>, string, object[]]>([
  ['Hi @Editor', { offRecord: true }, 'general', [{ mentionUserIds: ['e'], offRecord: true }]],
  ['Hi @Max', { meant: [{ id: 'm2', label: 'Max', start: 3 }] }, 'general', [{ mentionUserIds: ['m2'] }]],
  ['Hi', { offRecord: true, threadId: 't' }, 's', [{ spaceId: 's', threadId: 't' }]],
  ['@Bolt @Patch', { handoff }, 's', [{ spaceId: 's' }, { spaceId: 's', handoff }]],
])('%j with %j in %s names its place', (text, more, spaceId, metas) => {
  const sent = send(text, more, ROOM, spaceId) as Exclude<ReturnType<typeof send>, string>;
  expect(sent.map(({ extras }) => extras.space)).toEqual(metas.map((meta) => ({ origin: 'space', ...meta })));
});

test.each([
  ['Look, @Dora Meier', ['Dora Meier']],
  ['Look, @dora, and @Ann', ['Ann Lee', 'Ann Roe', 'Dora Meier']],
  ['Did you see it, @finn?', ['Finn Roe']],
  ['@Finn Roe, did you see it? And you, @Finn?', []],
  ['@Max and @Bolt know it, as `@Dora` and dora@example.com do', []],
  ['@Ardix what did @Dora say?', []],
])('%j calls %j in vain', (text, missed) => {
  const options = ['Max', 'Finn Roe', 'Bolt'].map((label) => ({ id: label, label }));
  const colleagues = ['Max', 'Max Berg', 'Dora Meier', 'Ann Lee', 'Ann Roe', 'Finn Roe', 'Bolt'].map((name) => ({
    userId: name,
    name,
  }));
  expect(calledInVain(text, options, colleagues).sort()).toEqual(missed);
});
