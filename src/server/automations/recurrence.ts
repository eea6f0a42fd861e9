import type { RRuleTemporal } from 'rrule-temporal';
import { HOUR_MS, MINUTE_MS } from '../../common/durations';
import { badInput } from '../core/failure';
import { isTimeZone, wallTimeOf } from '../core/time-zone';

let library: typeof import('rrule-temporal') | undefined;

/** To be awaited before a schedule is read. */
export async function loadRecurrence(): Promise<void> {
  library ??= await import('rrule-temporal');
}

/** The library's own limit lets it search for seconds. */
const MAX_ITERATIONS = 2000;

const numbers =
  (min: number, max: number, mayCountBack = false) =>
  (value: string) =>
    value.split(',').every((text) => {
      const number = Number(mayCountBack ? text.replace(/^[+-]/, '') : text);
      return /^[+-]?\d{1,4}$/.test(text) && number >= min && number <= max;
    });
const oneNumber = (min: number, max: number) => (value: string) => /^\d+$/.test(value) && numbers(min, max)(value);
const matches = (pattern: RegExp) => (value: string) => pattern.test(value);

/** As if its digits were those of a clock in UTC; NaN for none. A day alone means its end. */
function untilWall(value: string): number {
  const [, year, month, day, hour = '23', minute = '59', second = '59'] =
    /^(\d{4})(\d\d)(\d\d)(?:T(\d\d)(\d\d)(\d\d)Z?)?$/.exec(value) ?? [];
  return year ? Date.parse(`${year}-${month}-${day}T${hour}:${minute}:${second}Z`) : Number.NaN;
}

/** The library takes unknown parts and impossible values without a word. */
const PARTS = new Map<string, (value: string) => boolean>(
  Object.entries({
    FREQ: matches(/^(YEARLY|MONTHLY|WEEKLY|DAILY|HOURLY|MINUTELY)$/),
    INTERVAL: oneNumber(1, 9999),
    COUNT: oneNumber(1, 1000),
    UNTIL: (value: string) => !Number.isNaN(untilWall(value)),
    BYMINUTE: numbers(0, 59),
    BYHOUR: numbers(0, 23),
    BYDAY: (value: string) =>
      value.split(',').every(matches(/^([+-]?(0?[1-9]|[1-4]\d|5[0-3]))?(MO|TU|WE|TH|FR|SA|SU)$/)),
    BYMONTHDAY: numbers(1, 31, true),
    BYYEARDAY: numbers(1, 366, true),
    BYWEEKNO: numbers(1, 53, true),
    BYMONTH: numbers(1, 12),
    BYSETPOS: numbers(1, 366, true),
    WKST: matches(/^(MO|TU|WE|TH|FR|SA|SU)$/),
  }),
);

export const neverComes = () => badInput('That schedule never comes. Check its days, and where it ends.');

const MONTH_LENGTHS = [31, 29, 31, 30, 31, 30, 31, 31, 30, 31, 30, 31];

/** A 30 February, which the library would search for longest. */
function hasNoDay(parts: Map<string, string>): boolean {
  const [months, days] = [parts.get('BYMONTH')?.split(','), parts.get('BYMONTHDAY')?.split(',')];
  if (!months || !days) return false;
  return !months.some((month) => days.some((day) => Math.abs(Number(day)) <= MONTH_LENGTHS[Number(month) - 1]!));
}

function partsOf(rule: string): Map<string, string> {
  if (/[\r\n]/.test(rule)) throw badInput('Write the schedule as one line, such as FREQ=DAILY;BYHOUR=9;BYMINUTE=0.');
  if (/SECOND/.test(rule)) throw badInput('A schedule can’t go by seconds: once a minute is the most.');
  const parts = new Map<string, string>();
  for (const part of rule.split(';').filter(Boolean)) {
    const [, name = '', value = ''] = /^(\w+)=(.*)$/.exec(part) ?? [];
    if (parts.has(name) || !PARTS.get(name)?.(value)) {
      throw badInput(`“${part.slice(0, 60)}” can’t be part of a schedule rule.`);
    }
    parts.set(name, value);
  }
  if (!parts.has('FREQ')) throw badInput('A schedule rule says how often it comes, such as FREQ=DAILY.');
  if (parts.has('COUNT') && parts.has('UNTIL')) throw badInput('A schedule ends by COUNT or by UNTIL, not by both.');
  if (hasNoDay(parts)) throw neverComes();
  return parts;
}

/** A rule as it is stored. */
export const plainRule = (text: string) =>
  text
    .trim()
    .toUpperCase()
    .replace(/^RRULE:/, '');

export interface Schedule {
  rrule: string;
  timezone: string;
}

/**
 * Reads a schedule that counts from `anchorAt`, or refuses it with a sentence. The function answers its first time
 * after a moment, and null when there is none.
 */
export function readSchedule({ rrule, timezone }: Schedule, anchorAt: number): (after: number) => number | null {
  const parts = partsOf(rrule);
  if (!isTimeZone(timezone)) throw badInput(`“${timezone}” is no time zone. Use a name such as Europe/Berlin.`);
  const anchor = wallTimeOf(anchorAt, timezone);
  const start = new Date(anchor - (anchor % (parts.has('BYHOUR') ? HOUR_MS : MINUTE_MS)));
  const until = parts.get('UNTIL');
  parts.delete('UNTIL');
  const isOver = (at: number) => until && (until.endsWith('Z') ? at : wallTimeOf(at, timezone)) > untilWall(until);

  // In the zone itself the library leaves out a time that a clock change skips, so days are counted on the wall.
  const goesByWall = !/HOURLY|MINUTELY/.test(parts.get('FREQ')!);
  const first = `DTSTART;TZID=${goesByWall ? 'UTC' : timezone}:${start.toISOString().replace(/[-:]|\..*/g, '')}`;
  function read(): RRuleTemporal {
    const rruleString = `${first}\nRRULE:${[...parts].map((part) => part.join('=')).join(';')}`;
    try {
      return new library!.RRuleTemporal({ rruleString, maxIterations: MAX_ITERATIONS });
    } catch {
      throw badInput('The parts of that schedule rule don’t go together.');
    }
  }

  /** How many times lie between the round hour or minute from which the library counts, and the anchor. */
  function timesBeforeAnchor(): number {
    const begun = read();
    const end = goesByWall ? anchor + (anchorAt % 1000) : anchorAt;
    let count = 0;
    let time = begun.next(new Date(end - HOUR_MS - 1));
    for (; time && time.epochMilliseconds < end; time = begun.next(time)) count++;
    return count;
  }

  const count = parts.get('COUNT');
  if (count) {
    parts.delete('COUNT');
    parts.set('COUNT', String(Number(count) + timesBeforeAnchor()));
  }
  const rule = read();

  function nextOnWall(after: number): number | null {
    // Clocks that have just gone forward show a later time than one that is still to come.
    const from = Math.min(wallTimeOf(after, timezone), wallTimeOf(after - 3 * HOUR_MS, timezone) + 3 * HOUR_MS);
    let best: number | null = null;
    for (let time = rule.next(new Date(from)); time; time = rule.next(time)) {
      const at = time.toPlainDateTime().toZonedDateTime(timezone).epochMilliseconds;
      if (at <= after) continue;
      best = Math.min(best ?? at, at);
      // One that was moved out of a gap may lie behind the next.
      if (wallTimeOf(at, timezone) === time.epochMilliseconds) break;
    }
    return best;
  }

  return (after) => {
    try {
      const at = goesByWall ? nextOnWall(after) : (rule.next(new Date(after))?.epochMilliseconds ?? null);
      return at === null || isOver(at) ? null : at;
    } catch (error) {
      if (/^Maximum/.test((error as Error).message)) return null;
      throw error;
    }
  };
}
