// @vitest-environment jsdom
import { expect, test } from 'vitest';
import { installDesktop } from '../../testing/desktop';
import type { SpaceEntry } from './space-entry';

installDesktop();
const { postRows } = await import('./post-rows');

const NOON = new Date(2025, 0, 31, 12).getTime();
const MINUTE = 60_000;
const by = (senderUserId: string, after: number) => ({ kind: 'human', senderUserId, ts: NOON + after }) as SpaceEntry;

test('a header starts with a day, a pause, another sender and the first unread post that isn’t one’s own', () => {
  const posts = [
    by('a', 0),
    by('a', 5 * MINUTE - 1),
    by('a', 10 * MINUTE - 1),
    by('me', 11 * MINUTE),
    by('b', 12 * MINUTE),
    by('b', 719 * MINUTE),
    by('b', 720 * MINUTE),
  ];
  const rows = postRows(posts, { dividerTs: NOON + 10 * MINUTE, myUserId: 'me' });
  expect(
    rows.map((row) => (row.isNewDay ? 'day' : row.isFirstUnread ? 'new' : row.continued ? 'goes on' : 'header')),
  ).toEqual(['day', 'goes on', 'header', 'header', 'new', 'header', 'day']);
});
