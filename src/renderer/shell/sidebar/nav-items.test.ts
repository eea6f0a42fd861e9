import { expect, test } from 'vitest';
import { isAskPath, NAV_ITEMS, pageHref } from './nav-items';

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

test.each([
  ['/dashboard', '/issues', '/dashboard'],
  ['/dashboard', '/room/abc', '/dashboard?all=1'],
  ['/dashboard', '/room/abc/agents/new', '/dashboard?all=1'],
  ['/dashboard', '/dashboard', '/dashboard?all=1'],
  ['/dashboard?compose=1', '/room/abc', '/dashboard?compose=1'],
  ['/issues', '/room/abc', '/issues'],
])('the entry for %s leads from %s to %s', (href, pathname, expected) => {
  expect(pageHref(href, pathname)).toBe(expected);
});
