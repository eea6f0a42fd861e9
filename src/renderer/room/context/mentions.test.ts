import { expect, test } from 'vitest';
import { activeMentionQuery } from '../prompt/prompt-text';
import { findMentions, type MentionOption, offeredMentions, parseAgentMentions, segmentMentions } from './mentions';

const target = (label: string) => ({ id: label.toLowerCase(), label });
const AGENTS = ['Bolt', 'Sage', 'Bug', 'Bug Fixer', 'C++ (x)', ' '].map(target);
const found = (text: string) => findMentions(text, AGENTS).map(({ label }) => label);

test.each([
  ['@Bug Fixer and (@bolt)', ['Bug Fixer', 'Bolt']],
  ['@sage, then @Bolt, then @Sage', ['Sage', 'Bolt']],
  ['me@Bolt @@Bolt @Bolt-2 @Bolts', []],
  ['@C++ (x)!', ['C++ (x)']],
  ['`@Bolt` and @Sage: see `@Bug`\n```\n@Bolt\n```\nMail me@Bug', ['Sage']],
  ['> @Bolt: can you?\n> ask @Bug\n\nI can, says @Sage', ['Sage']],
])('"%s" mentions %j', (text, labels) => {
  expect(found(text)).toEqual(labels);
});

test.each([
  ['@Sage, @Bolt: fix the build', ['sage', 'bolt'], 'fix the build'],
  ['Ask @bolt why', ['bolt'], 'Ask Bolt why'],
  ['  @Bolt  ', ['bolt'], ''],
  ['Nobody here', [], 'Nobody here'],
])('"%s" is for %j and reads "%s"', (text, agentIds, read) => {
  expect(parseAgentMentions(text, AGENTS)).toEqual({ agentIds, text: read });
});

test('a text is cut at its mentions and stays whole', () => {
  const text = '@bolt: see @Bug Fixer';
  const segments = segmentMentions(text, AGENTS);
  expect(segments.map((segment) => ('target' in segment ? segment.target.label : segment.text))).toEqual([
    'Bolt',
    ': see ',
    'Bug Fixer',
  ]);
  expect(segments.map((segment) => segment.text).join('')).toBe(text);
  expect(segmentMentions('', AGENTS)).toEqual([{ kind: 'text', text: '' }]);
});

test('the menu opens for an at sign that begins a word', () => {
  const long = 'x'.repeat(41);
  const drafts = ['hello @ma', 'hello@ma', '@', 'a @b c', '@a\n', `@${long}`, `${long.repeat(9)} @s`];
  expect(drafts.map(activeMentionQuery)).toEqual(['ma', null, '', 'b c', null, null, 's']);
});

test('the menu offers Ardix, agents and people, those that begin with the query first', () => {
  const option = (kind: MentionOption['kind'], label: string) => ({ id: label, label, kind });
  const options = [
    option('person', 'Second Owner'),
    option('agent', 'Moss'),
    option('agent', 'Sage'),
    option('nuvra', 'Ardix'),
  ];
  const labels = (query: string) => offeredMentions(options, query).map(({ label }) => label);
  expect(labels('')).toEqual(['Ardix', 'Moss', 'Sage', 'Second Owner']);
  expect(labels('S')).toEqual(['Sage', 'Moss', 'Second Owner']);
  expect(labels('second o')).toEqual(['Second Owner']);
  const many = Array.from({ length: 20 }, (_, index) => option('agent', `Agent ${index}`));
  expect(offeredMentions([...many, ...options], '')).toHaveLength(12);
});
