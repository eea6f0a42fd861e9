import { expect, test } from 'vitest';
import { nameOfSpan, timeNamedIn } from './time-span';

// A Wednesday, and in Tokyo already Thursday.
const NOW = Date.UTC(2027, 4, 12, 20);

test.each([
  ['What did we finish in December?', 'in December 2026'],
  ['What shipped in the last 3 months?', 'from 12 February 2027 to 12 May 2027'],
  ['What happened last month?', 'in April 2027'],
  ['What did Eva do on Tuesday?', 'yesterday'],
  ['What changed last Wednesday?', 'on Wednesday, 5 May 2027'],
  ['What came two weeks ago?', 'from 26 April 2027 to 2 May 2027'],
  ['What did we ship since 28 April?', 'since 28 April 2027'],
  ['What was done between 5 and 8 January?', 'from 5 January 2027 to 8 January 2027'],
  ['What was done on 3.5.2027?', 'on Monday, 3 May 2027'],
  ['What was done on 2027-05-03?', 'on Monday, 3 May 2027'],
  ['What did we finish in Q4?', 'from 1 October 2026 to 31 December 2026'],
  ['What came in the week of 3 May?', 'from 3 May 2027 to 9 May 2027'],
  ['What did we do before Christmas?', 'before 24 December 2026'],
  ['What has Eva been up to this week?', 'from 10 May 2027 to 16 May 2027'],
  ['What was finished up to 3 May?', 'before 4 May 2027'],
  ['What was done on 29 February?', 'on Thursday, 29 February 2024'],
  ['What was done on the 31st?', 'on Wednesday, 31 March 2027'],
  ['What did we say on the 99th percentile yesterday?', 'yesterday'],
  ['What may we ship from version 1.2?', undefined],
])('%s', (question, name) => {
  const clock = { now: NOW, zone: 'UTC' };
  const span = timeNamedIn(question, clock);
  expect(span && nameOfSpan(span, clock)).toBe(name);
});

test('days are those of the asker, also where the clocks change', () => {
  const from = (question: string, now: number, zone: string) =>
    new Date(timeNamedIn(question, { now, zone })!.from).toISOString();
  expect(from('today', NOW, 'Asia/Tokyo')).toBe('2027-05-12T15:00:00.000Z');
  expect(from('today', NOW, 'America/New_York')).toBe('2027-05-12T04:00:00.000Z');
  // Berlin's clocks went forward on 28 March.
  expect(from('since 27 March', NOW, 'Europe/Berlin')).toBe('2027-03-26T23:00:00.000Z');
  expect(from('since 29 March', NOW, 'Europe/Berlin')).toBe('2027-03-28T22:00:00.000Z');
});

test('what no calendar knows is no time', () => {
  for (const time of ['since the offsite', 'on 31 April', 'before 30.2.', 'on February 29, 2027']) {
    expect(timeNamedIn(`What did we finish ${time}?`, { now: NOW, zone: 'UTC' })).toBeUndefined();
  }
});
