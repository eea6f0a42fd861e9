import { expect, it } from 'vitest';
import { stringifyUnknown } from './unknown-text';

const nested = (depth: number): unknown => (depth === 0 ? 'inner' : { message: nested(depth - 1) });

it.each<[unknown, string]>([
  [{ error: { message: 'No such model' }, code: 4 }, 'No such model'],
  [['a', '', 'b'], 'a\nb'],
  ['  as it is ', '  as it is '],
  ['null', 'fallback'],
  [' [object Object] ', 'fallback'],
  [{}, 'fallback'],
  [{ message: null, code: 4 }, '{"message":null,"code":4}'],
  [0, '0'],
  [false, 'false'],
  [nested(4), 'inner'],
  [nested(5), '{"message":"inner"}'],
  [{ data: 'x'.repeat(900) }, `${`{"data":"${'x'.repeat(900)}`.slice(0, 800)}…`],
])('finds the text for people in %j', (value, text) => {
  expect(stringifyUnknown(value, 'fallback')).toBe(text);
});
