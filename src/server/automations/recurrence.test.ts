import { beforeAll, expect, test } from 'vitest';
import { wallText } from '../core/time-zone';
import { loadRecurrence, readSchedule } from './recurrence';

beforeAll(loadRecurrence);

const BERLIN = 'Europe/Berlin';
const NEW_YORK = 'America/New_York';
const AT_NINE = 'BYHOUR=9;BYMINUTE=0';
const AT_NIGHT = 'FREQ=DAILY;BYHOUR=2;BYMINUTE=30';
/** The start of the examples of RFC 5545, 3.8.5.3. */
const RFC = '1997-09-02T09:00-04:00';

/** Its first times from the anchor on. */
function timesOf(rrule: string, timezone: string, anchor: string, count: number): number[] {
  const after = readSchedule({ rrule, timezone }, Date.parse(anchor));
  const times: number[] = [];
  for (let at = after(Date.parse(anchor) - 1); at !== null && times.length < count; at = after(at)) times.push(at);
  return times;
}

test.each([
  [`FREQ=DAILY;${AT_NINE}`, BERLIN, '2027-05-07T09:00:37+02:00', '05-08 09:00, 05-09 09:00'],
  [`FREQ=WEEKLY;BYDAY=MO,TU,WE,TH,FR;${AT_NINE}`, BERLIN, '2027-05-07T08:00+02:00', '05-07 09:00, 05-10 09:00'],
  [`FREQ=WEEKLY;BYDAY=SU;${AT_NINE}`, 'Asia/Tokyo', '2027-05-07T08:00Z', '05-09 09:00, 05-16 09:00'],
  [`FREQ=MONTHLY;BYMONTHDAY=31;${AT_NINE}`, 'UTC', '2027-01-15T08:00Z', '01-31 09:00, 03-31 09:00'],
  ['FREQ=DAILY;BYHOUR=8', 'Asia/Kolkata', '2027-05-07T10:17:37+05:30', '05-08 08:00, 05-09 08:00'],
  ['FREQ=HOURLY;INTERVAL=6', BERLIN, '2027-05-07T10:17:37+02:00', '05-07 16:17, 05-07 22:17'],
  ['FREQ=DAILY;INTERVAL=10;COUNT=3', NEW_YORK, RFC, '09-02 09:00, 09-12 09:00, 09-22 09:00, end'],
  [
    'FREQ=WEEKLY;UNTIL=19970912T000000Z;WKST=SU;BYDAY=TU,TH',
    NEW_YORK,
    RFC,
    '09-02 09:00, 09-04 09:00, 09-09 09:00, 09-11 09:00, end',
  ],
  ['FREQ=DAILY;UNTIL=19970903', NEW_YORK, RFC, '09-02 09:00, 09-03 09:00, end'],
  ['FREQ=MONTHLY;BYDAY=1FR', NEW_YORK, RFC, '09-05 09:00, 10-03 09:00, 11-07 09:00'],
  ['FREQ=MONTHLY;BYMONTHDAY=-3', NEW_YORK, RFC, '09-28 09:00, 10-29 09:00, 11-28 09:00'],
  ['FREQ=MONTHLY;BYDAY=MO,TU,WE,TH,FR;BYSETPOS=-2', NEW_YORK, RFC, '09-29 09:00, 10-30 09:00, 11-27 09:00'],
  ['FREQ=MONTHLY;BYDAY=FR;BYMONTHDAY=13', NEW_YORK, RFC, '02-13 09:00, 03-13 09:00, 11-13 09:00'],
  ['FREQ=YEARLY;BYWEEKNO=20;BYDAY=MO', NEW_YORK, RFC, '05-11 09:00, 05-17 09:00'],
  ['FREQ=MINUTELY;INTERVAL=90;COUNT=3', NEW_YORK, RFC, '09-02 09:00, 09-02 10:30, 09-02 12:00, end'],
  // Made when the hour had begun: what lies before doesn't count.
  [`FREQ=DAILY;COUNT=1;${AT_NINE}`, BERLIN, '2027-05-07T09:20+02:00', '05-08 09:00, end'],
  [`FREQ=WEEKLY;BYDAY=FR,SA;COUNT=2;${AT_NINE}`, BERLIN, '2027-05-07T09:20+02:00', '05-08 09:00, 05-14 09:00, end'],
  ['FREQ=HOURLY;COUNT=2', BERLIN, '2027-05-07T10:17:37+02:00', '05-07 11:17, 05-07 12:17, end'],
  // The clocks go forward.
  [AT_NIGHT, BERLIN, '2027-03-27T00:00+01:00', '03-27 02:30, 03-28 03:30, 03-29 02:30'],
  [AT_NIGHT, NEW_YORK, '2027-03-13T00:00-05:00', '03-13 02:30, 03-14 03:30, 03-15 02:30'],
  [AT_NIGHT, BERLIN, '2027-03-28T03:10+02:00', '03-29 02:30'],
  ['FREQ=DAILY;BYHOUR=2,3;BYMINUTE=15,45', BERLIN, '2027-03-28T00:00+01:00', '03-28 03:15, 03-28 03:45, 03-29 02:15'],
  // They go back.
  [AT_NIGHT, BERLIN, '2027-10-30T00:00+02:00', '10-30 02:30, 10-31 02:30, 11-01 02:30'],
  [AT_NIGHT, NEW_YORK, '2027-11-06T00:00-04:00', '11-06 02:30, 11-07 02:30, 11-08 02:30'],
  ['FREQ=DAILY;BYHOUR=1;BYMINUTE=30', NEW_YORK, '2027-11-07T00:00-04:00', '11-07 01:30, 11-08 01:30'],
])('%s in %s from %s', (rrule, zone, anchor, expected) => {
  const count = expected.split(', ').length;
  const shown = timesOf(rrule, zone, anchor, count).map((at) => wallText(at, zone).slice(5).replace(/:00$/, ''));
  expect([...shown, 'end'].slice(0, count).join(', ')).toBe(expected);
});

test('a time that was moved out of the gap is still to come just after the change', () => {
  const after = readSchedule({ rrule: AT_NIGHT, timezone: BERLIN }, Date.parse('2027-01-01'));
  expect(after(Date.parse('2027-03-28T03:10+02:00'))).toBe(Date.parse('2027-03-28T03:30+02:00'));
});
