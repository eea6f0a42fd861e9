import { expect, test } from 'vitest';
import { MAX_JSON_VALUES, valueCounter } from './json-values';

test('wherever a text is cut into pieces, only what stands outside its strings counts', () => {
  const commas = ','.repeat(MAX_JSON_VALUES + 1);
  for (const [start, isOutside] of [
    [String.raw`["a\\\"b`, false],
    [String.raw`["a\\\\"`, true],
  ] as const) {
    for (let cut = 0; cut <= start.length; cut++) {
      const isTooMany = valueCounter();
      expect([start.slice(0, cut), start.slice(cut), commas].map(isTooMany)).toEqual([false, false, isOutside]);
    }
  }
});

test('a text counts as too much where it is too deep to be written again, and not for many small lists', () => {
  const isTooMany = (text: string) => valueCounter()(text);
  expect(isTooMany(`{"args":${'['.repeat(2000)}${']'.repeat(2000)}}`)).toBe(true);
  expect(isTooMany(`[${'[{}],'.repeat(2000)}{}]`)).toBe(false);
});
