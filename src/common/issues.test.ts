/*
 * Checks how a Linear key is found in loose text and which values have a status label.
 */
import { expect, test } from 'vitest';
import { issueStatusLabel, parseLinearIdentifier } from './issues';

test.each([
  [' eng-42 ', 'ENG-42'],
  ['see ENG-1, ENG-2', 'ENG-1'],
  ['https://linear.app/team/issue/PER-9/fix-login', 'PER-9'],
  ['PER-9x', null],
  ['_PER-9', null],
  ['ENG-', null],
  [42, null],
])('the Linear key in %j is %s', (text, key) => {
  expect(parseLinearIdentifier(text)).toBe(key);
});

test('only a status has a label', () => {
  // "constructor" is there because a bare lookup in an object would find an inherited member.
  expect(['needs_input', 'Draft', 'constructor', null].map(issueStatusLabel)).toEqual([
    'Needs input',
    undefined,
    undefined,
    undefined,
  ]);
});
