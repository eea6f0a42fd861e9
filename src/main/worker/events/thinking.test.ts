/*
 * Checks how a thought grows from pieces and snapshots, and where in a message it is found.
 */
import { expect, it } from 'vitest';
import { extractThinkingText, mergeThinkingText } from './thinking';

// A blank piece returns the thought untouched, so the line break in `one\n` stays.
it.each([
  ['', ' one\n\n   two\t three ', 'one two three'],
  ['one two', 'one two three', 'one two three'],
  ['one two three', 'one', 'one two three'],
  ['one', 'other', 'one other'],
  ['one\n', ' \n ', 'one\n'],
])('takes into the thought %j the text %j', (thought, incoming, merged) => {
  expect(mergeThinkingText(thought, incoming)).toBe(merged);
});

// The type `text` rules a part out even with a `thinking` key, and a blank `reasoning` leaves the
// turn to `content`.
it.each<[unknown, string]>([
  [{ content: [{ type: 'thinking', thinking: 'hm' }, { type: 'text', text: 'hello' }, { type: 'tool_use' }] }, 'hm'],
  [{ type: 'reasoning', summary: ['a', { text: 'b' }, { summary: 'c' }, {}] }, 'a b c'],
  [{ message: { kind: 'deep_reasoning', text: 'hm' } }, 'hm'],
  [{ type: 'text', thinking: 'no' }, ''],
  [{ reasoning: '  ', content: 'hm' }, 'hm'],
  ['hm', ''],
])('finds the thought in %j', (source, thought) => {
  expect(extractThinkingText(source)).toBe(thought);
});
