/*
 * Plays arrivals against a clock that is moved by hand and checks which ones count as new presses.
 */
import { expect, test } from 'vitest';
import { createActOnce } from './act-once';

test('a press that comes by key and by menu acts once, however fast it is repeated', () => {
  let time = 0;
  const first = createActOnce(() => time);
  const arrivals = (...list: [string, 'key' | 'menu'][]) => list.map(([action, way]) => first(action, way));
  // A twin clears the memory, so the third arrival starts a new press and the fourth is its twin.
  expect(arrivals(['next-tab', 'key'], ['next-tab', 'menu'], ['next-tab', 'menu'], ['next-tab', 'key'])).toEqual([
    true,
    false,
    true,
    false,
  ]);
  expect(arrivals(['next-tab', 'key'], ['next-tab', 'key'], ['find', 'menu'])).toEqual([true, true, true]);
  time += 1000;
  expect(first('find', 'key')).toBe(true);
});
