import { expect, test } from 'vitest';
import { closeVisibleId, pinVisibleId, syncVisibleIds } from './split-panes';

const ids = (text: string) => [...text];

test('four agents at most stand side by side, and one at least', () => {
  expect(syncVisibleIds(ids('x'), ids('abcdef'))).toEqual(ids('abcd'));
  expect(syncVisibleIds(ids('fxb'), ids('abcdef'))).toEqual(ids('fb'));
  expect(pinVisibleId(ids('abcd'), 'e')).toEqual(ids('bcde'));
  expect(pinVisibleId(ids('abcd'), 'e', 'a')).toEqual(ids('acde'));
  expect(pinVisibleId(ids('ab'), 'a')).toEqual(ids('ab'));
  expect(closeVisibleId(ids('ab'), 'a')).toEqual(ids('b'));
  expect(closeVisibleId(ids('a'), 'a')).toEqual(ids('a'));
});
