import { expect, test } from 'vitest';
import { keepUnchanged } from './keep-unchanged';

const HELD = {
  head: { title: 'A', note: 'x' },
  rows: [
    { id: 1, tags: ['a'] },
    { id: 2, tags: [] },
  ],
  last: null,
};

test('an equal answer is the former one', () => expect(keepUnchanged(HELD, structuredClone(HELD))).toBe(HELD));

test('records that only moved stay the same objects', () => {
  const next = structuredClone({ ...HELD, rows: [{ id: 3, tags: [] }, ...HELD.rows] });
  const kept = keepUnchanged(HELD, next);
  expect(kept).toEqual(next);
  expect(kept.head).toBe(HELD.head);
  expect(kept.rows[1]).toBe(HELD.rows[0]);
});

test.each([
  { head: { title: 'A' } },
  { head: { title: 'A', other: 'x' } },
  { rows: HELD.rows.slice(0, 1) },
  { rows: HELD.rows.toReversed() },
  { rows: {} },
  { last: {} },
])('the change %j comes through', (change) => {
  expect(keepUnchanged(HELD, { ...HELD, ...change })).toStrictEqual({ ...HELD, ...change });
});
