import { expect, test } from 'vitest';
import { isAskPath, NAV_ITEMS } from './nav-items';

test.each([
  ['/dashboard', 'Teams'],
  ['/room/abc', 'Teams'],
  ['/issues/new', 'Issues'],
  ['/board', 'Wall'],
  ['/org/t1/settings', 'Settings'],
  ['/settings', 'Settings'],
  ['/docs/1', undefined],
  ['/ask/x', undefined],
])('%s belongs to %s', (pathname, label) => {
  expect(NAV_ITEMS.filter(({ current }) => current(pathname)).map((item) => item.label)).toEqual(label ? [label] : []);
  expect(isAskPath(pathname)).toBe(pathname.startsWith('/ask'));
});
