import { expect, test } from 'vitest';
import type { ChatMessage, SpaceMeta } from '../../../common/chat';
import { messageIdIn } from '../../../common/message-id';
import { playedTranscript } from '../../chat/timeline/played-transcript';
import { isEqual } from '../../lib/keep-unchanged';
import type { SpaceEntry } from './space-entry';
import { buildSpaceTimeline, createSpaceTimeline, filterTimelineBySpace, reuseUnchanged } from './timeline';

type Draft = Partial<ChatMessage>;
const BATCH = '00000000-0000-4000-8000-000000000000';
const post = (content: string, agentId = 'space', space: SpaceMeta = {}): Draft => ({
  role: 'user',
  agentId,
  content,
  senderName: 'Owner',
  senderUserId: 'u',
  space: { origin: 'space', ...space },
});
const chat = (content: string, agentId = 'a'): Draft => ({ role: 'user', agentId, content });
const reply = (content: string, more: Draft = {}): Draft => ({
  role: 'assistant',
  agentId: 'a',
  content,
  status: 'done',
  ...more,
});
const step = (diffPatch?: string, more: Draft = {}): Draft => ({ role: 'tool', agentId: 'a', diffPatch, ...more });
const ardix = (content: string, senderName: string, space?: SpaceMeta): Draft => ({
  role: 'system',
  agentId: 'space',
  content,
  senderName,
  space,
});
const RESULT: Draft = { space: { origin: 'space' } };

/** A message's id is its text, so that threads can name it. */
const transcript = (drafts: Draft[]) =>
  drafts.map(
    (draft, n) => ({ id: draft.content || `m${n}`, roomId: 'r', ts: n, content: '', ...draft }) as ChatMessage,
  );
const fold = (drafts: Draft[], running: string[] = []) => buildSpaceTimeline(transcript(drafts), new Set(running));
const line = (entry: SpaceEntry) =>
  entry.kind === 'agent'
    ? `${entry.agentId}: ${entry.content}`
    : `${entry.content}${entry.agentIds.map((id) => ` @${id}`).join('')}`;

test.each<[string, Draft[], string[], string[]?]>([
  ['a question to Ardix ends no turn', [post('Go', 'a'), reply('Half'), chat('/ask why?')], ['Go @a'], ['a']],
  [
    'nor does a hand-off that is written in the agent’s own chat',
    [post('Go', 'a'), reply('Half'), post('@Sage go on', 'a', { origin: 'agent' })],
    ['Go @a'],
    ['a'],
  ],
  ['a post to three agents shows once', [post('Go', 'a'), post('Go', 'b'), post('Go', 'c')], ['Go @a @b @c']],
  [
    'so it does after their earlier turns',
    [post('One', 'a'), reply('Done'), post('Go', 'b'), post('Go', 'a')],
    ['One @a', 'a: Done', 'Go @b @a'],
  ],
  [
    'the same words to the same agent are another post',
    [post('Go', 'a'), post('Go', 'b'), reply('Done'), post('Go', 'a')],
    ['Go @a @b', 'a: Done', 'Go @a'],
  ],
  ['a late copy is another post', [post('Go', 'a'), { ...post('Go', 'b'), ts: 10_001 }], ['Go @a', 'Go @b']],
  [
    'unless both went out in one go, and the second waited for a line',
    [
      { ...post('Go', 'a'), id: messageIdIn(BATCH, 'a') },
      post('Meanwhile'),
      { ...post('Go', 'b'), id: messageIdIn(BATCH, 'b'), ts: 90_000 },
    ],
    ['Go @a @b', 'Meanwhile'],
  ],
  ['a post to nobody absorbs nothing', [post('Go'), post('Go', 'a')], ['Go', 'Go @a']],
  ['an agent’s own chat stays there', [chat('Private'), reply('Secret')], []],
  ['a turn without its beginning is no post', [step(), reply('Done', RESULT)], []],
  ['a running turn waits', [post('Go', 'a'), reply('So far'), step()], ['Go @a'], ['a']],
  [
    'the last finished words count',
    [post('Go', 'a'), reply('First'), reply('Last'), reply(' '), reply('Half', { status: 'streaming' })],
    ['Go @a', 'a: Last'],
  ],
  [
    'Ardix posts under any of his names',
    [ardix('Yes', 'Vorn'), ardix(' ', 'Ardix'), ardix('No', 'Mallory')],
    ['ardix: Yes'],
  ],
  [
    'replies stand under their post, and nowhere without it',
    [
      post('Root'),
      post('Ask', 'a', { threadId: 'Root' }),
      reply('Answer'),
      ardix('Also', 'Ardix', { threadId: 'Root' }),
      post('Lost', 'space', { threadId: 'old' }),
    ],
    ['Root', '> Ask @a', '> a: Answer', '> ardix: Also'],
  ],
  ['another space keeps its posts', [post('Here'), post('There', 'a', { spaceId: 's' }), reply('Done')], ['Here']],
  [
    'a plan stays while it is carried out',
    [post('Go', 'a'), reply('Plan', { planStatus: 'approved' }), step()],
    ['Go @a', 'a: Plan'],
    ['a'],
  ],
  [
    'its result is a new post',
    [post('Go', 'a'), reply('Plan', { planStatus: 'approved' }), reply('Built')],
    ['Go @a', 'a: Plan', 'a: Built'],
  ],
  [
    'also when the agent did something else between',
    [
      post('Go', 'a'),
      reply('Plan', { planStatus: 'approved' }),
      chat('Private'),
      reply('Secret'),
      reply('Built', RESULT),
    ],
    ['Go @a', 'a: Plan', 'a: Built'],
  ],
  [
    'a plan from the chat takes no post’s place',
    [
      chat('Private'),
      reply('Plan', { planStatus: 'approved' }),
      post('Go', 'a'),
      reply('Done', RESULT),
      reply('Secret'),
    ],
    ['Go @a', 'a: Done'],
  ],
])('%s', (_, drafts, shown, running) => {
  const { main, threads } = filterTimelineBySpace(fold(drafts, running), 'general');
  expect(
    main.flatMap((root) => [line(root), ...(threads.get(root.key) ?? []).map((reply) => `> ${line(reply)}`)]),
  ).toEqual(shown);
});

const diff = (file: string, lines: string[]) =>
  `diff --git a/${file} b/${file}\nindex 1a..2b\n--- a/${file}\n+++ b/${file}\n@@ -1,1 +1,${lines.length - 1} @@\n${lines.join('\n')}\n`;

test('a result counts each file’s lines once, and nothing that was reverted', () => {
  const pull = 'https://github.com/acme/web/pull/7';
  const { main } = fold([
    post('Go', 'a'),
    step(diff('a.sql', ['--- note', '+one'])),
    step(diff('a.sql', ['--- note', '+one', '+++two'])),
    step(diff('b.txt', ['-x', '+y']), { reverted: true }),
    reply(`See ${pull} (${pull})`, { status: 'error' }),
    step(),
  ]);
  expect(main[1]).toMatchObject({
    error: true,
    stats: { steps: 4, filesChanged: 1, additions: 2, deletions: 1, prUrls: [pull] },
  });
});

test('a tool step leaves the timeline the same object, and a new post every other post', () => {
  const messages = transcript([
    post('Go', 'a'),
    post('Go', 'b'),
    reply('Done'),
    post('More', 'b', { threadId: 'Done' }),
    step(undefined, { agentId: 'b' }),
    post('New'),
  ]);
  const upTo = (count: number) => buildSpaceTimeline(messages.slice(0, count), new Set(['b']));
  const first = upTo(4);
  expect(first.activeThreadByAgent).toEqual(new Map([['b', 'Done']]));
  expect(reuseUnchanged(first, upTo(5))).toBe(first);
  const next = reuseUnchanged(first, upTo(6));
  expect(next.main.map((entry) => first.main.includes(entry))).toEqual([true, true, false]);
  expect(next.threads.get('Done')).toBe(first.threads.get('Done'));
});

test('a post has the cards of its whole turn, and needs no words beside them', () => {
  const doc = reply('', { docs: [{ id: 'd', title: 'Fees', version: 1 }] });
  const ui = { spec: { root: 'x', elements: {} } };
  const file = { id: 'f', name: 'fees.csv', mime: 'text/csv', size: 1, url: '/f' };
  expect(fold([post('Go', 'a'), doc]).main[1]).toMatchObject({ content: '', cards: [{ id: 'm1' }] });
  const asking = reply('', { ui, questions: [{ id: 'q', question: 'Which?' }] });
  const { main } = fold([post('Go', 'a'), doc, asking, reply('Done', { ...RESULT, attachments: [file] })]);
  expect(main[1]).toMatchObject({ content: 'Done', ui: [ui], cards: [doc, { ui: undefined }, { id: 'Done' }] });
});

test('a transcript that goes on has the same posts as one that is opened by then', () => {
  for (let seed = 1; seed <= 20; seed++) {
    const build = createSpaceTimeline();
    const running = new Set(['b']);
    for (const messages of playedTranscript(seed)) {
      const [grown, opened] = [build(messages, running), buildSpaceTimeline(messages, running)];
      const isSame = isEqual(grown.main, opened.main) && isEqual([...grown.threads], [...opened.threads]);
      if (!isSame) expect(grown).toEqual(opened);
    }
  }
});
