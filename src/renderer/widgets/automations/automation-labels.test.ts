/*
 * Pins the wording of schedules, event slugs and durations in tables of input and expected text.
 * Many rows are edge cases: values out of range, blank entries, and rules that no label can
 * express.
 */
import { expect, test } from 'vitest';
import { eventTriggerLabel, formatDuration, scheduleLabel } from './automation-labels';

// Minute 75 falls back to 00, while an hour of '9,17' or an empty one drops the time altogether.
// An interval of -2 reads like none.
test.each([
  ['', 'No schedule'],
  ['FREQ=DAILY;INTERVAL=3;BYHOUR=18;BYMINUTE=5', 'Every 3 days at 18:05'],
  ['freq=daily;byhour=7;byminute=75', 'Daily at 07:00'],
  ['FREQ=DAILY;BYHOUR=0;INTERVAL=-2', 'Daily at 00:00'],
  ['FREQ=DAILY;BYHOUR=9,17', 'Daily'],
  ['FREQ=DAILY;BYHOUR=', 'Daily'],
  ['rrule:FREQ=WEEKLY;INTERVAL=2;BYDAY=MO,1TU;BYHOUR=17;BYMINUTE=30', 'Every 2 weeks on Mon, 1TU at 17:30'],
  ['FREQ=WEEKLY;BYDAY=SU,MO,TU,WE,TH,FR,SA;BYHOUR=8', 'Daily at 08:00'],
  ['FREQ=WEEKLY;BYHOUR=8', 'Weekly at 08:00'],
  ['FREQ=MONTHLY;INTERVAL=3;BYMONTHDAY=1,,15', 'Monthly on day 1, day 15, every 3 months'],
  ['RRULE:FREQ=hourly;INTERVAL=4', 'FREQ=hourly;INTERVAL=4'],
])('the rule %j reads %j', (rule, label) => expect(scheduleLabel(rule)).toBe(label));

test.each([
  ['GITHUB_PULL_REQUEST_EVENT', 'GitHub pull request event'],
  ['gmail_new-gmail_message', 'Gmail new Gmail message'],
  ['slack-receive', 'Slack receive'],
  ['__', 'When something happens'],
])('the event %j reads %j', (slug, label) => expect(eventTriggerLabel(slug)).toBe(label));

// The start is 1000 because 0 would count as missing. 59,500 ms rounds to 60 seconds before it is
// split, hence '1m 0s'.
test.each([
  [-500, '0s'],
  [59_500, '1m 0s'],
  [3_599_000, '59m 59s'],
  [90_060_000, '25h 1m'],
])('%i ms read %j', (span, text) => expect(formatDuration(1000, 1000 + span)).toBe(text));
