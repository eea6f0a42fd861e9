/*
 * Checks whyApart from both ends: a peer may be too old for this side or need more than it has.
 */
import { expect, test } from 'vitest';
import { GENERATION, whyApart } from './generation';

// Rows without a fourth value meet generation 2, so "needs: 2" just passes, since only a greater
// need is refused.
test.each([
  ['an app from before there were generations', {}, undefined],
  ['one of today', GENERATION, undefined],
  ['one of tomorrow that can do without the rest', { generation: 9, needs: 2 }, undefined],
  ['one that is too old', { generation: 1, needs: 0 }, /^This Nuvra is too old/, { generation: 3, needs: 2 }],
  ['one that says nothing, later', {}, /^This Nuvra is too old/, { generation: 3, needs: 1 }],
  ['one that needs more', { generation: 9, needs: 4 }, /^The server is too old/, { generation: 3, needs: 2 }],
])('%s', (_, theirs, sentence, ours = { generation: 2, needs: 0 }) => {
  if (sentence) expect(whyApart(theirs, ours)).toMatch(sentence);
  else expect(whyApart(theirs, ours)).toBeUndefined();
});
