// @vitest-environment jsdom
import { expect, test } from 'vitest';
import { memory } from '../../../testing/memory';
import { learnedBuckets, sourceLink } from './learned';

const DAY = 86_400_000;

test('lessons are grouped by their age at the load, newest first', () => {
  // The ages sit on the edges: one millisecond under a day is still "Today", exactly one day is
  // "This week", and exactly seven days is "Earlier". The negative age stands for a clock that
  // runs behind. The keys are out of order, so the sorting shows.
  const ages = { week: 7 * DAY, nearlyDay: DAY - 1, future: -5, day: DAY };
  const lessons = Object.entries(ages).map(([id, age]) => memory(id, { source: 'auto_run', createdAt: 9 * DAY - age }));
  const buckets = learnedBuckets([...lessons, memory('written')], 9 * DAY);
  expect(buckets.map(({ label, memories }) => [label, ...memories.map(({ id }) => id)])).toEqual([
    ['Today', 'future', 'nearlyDay'],
    ['This week', 'day'],
    ['Earlier', 'week'],
  ]);
});

// A room or issue wins over a web address even when it comes later, and an empty "room:" is passed
// over.
test.each([
  [['https://example.com/pull/1', 'room:', 'issue:i1:more', 'room:r'], { href: '/issues/i1', label: 'Open issue' }],
  [['memory:m', 'https://example.com/pull/1'], { href: 'https://example.com/pull/1', label: 'Open PR' }],
  [['room:../settings'], { href: '/room/..%2Fsettings', label: 'Open room' }],
  [['constructor:x', 'file:///etc/passwd'], null],
])('the source of %j', (evidenceRefs, link) => {
  expect(sourceLink(memory('m', { evidenceRefs }))).toEqual(link);
});
