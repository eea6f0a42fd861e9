/** The times that questions name, by the calendar of whoever asks. Weeks begin on Monday. */
import { DAY_MS, HOUR_MS } from '../../common/durations';
import { instantOf, serverTimeZone, wallTimeOf } from '../core/time-zone';
import { MONTHS } from '../search/words';

export const WEEK_MS = 7 * DAY_MS;

export interface Span {
  from: number;
  to: number;
}

/** When and where a question is asked. */
export interface Clock {
  now: number;
  zone: string;
}

export const clockIn = (zone = serverTimeZone()): Clock => ({ now: Date.now(), zone });
export const lastMs = (ms: number, now = Date.now()): Span => ({ from: now - ms, to: Infinity });

/** Days of the calendar, as wall times at midnight. `to` is the first that is no longer meant. */
interface Days {
  from: number;
  to: number;
}

const WEEKDAYS = ['Sunday', 'Monday', 'Tuesday', 'Wednesday', 'Thursday', 'Friday', 'Saturday'];
/** Each may be shortened to its first three letters, and a few to four. */
const shortened = (names: string[]) =>
  names.map((name) => (name.length > 3 ? `${name.slice(0, 3)}(?:${name.slice(3)}|${name[3]}?\\.?(?![a-z]))` : name));
const MONTH = `(?:${shortened(MONTHS).join('|')})`;
const PART_OF_DAY = '(?: (?:morning|afternoon|evening|night))?';
const YEAR = '(?:19|20)\\d\\d';
const ORDINAL = '(\\d{1,2})(?:st|nd|rd|th)?';
const COUNTS = new Map(
  Object.entries({ a: 1, an: 1, one: 1, two: 2, couple: 2, three: 3, few: 3, several: 3, four: 4, five: 5, six: 6 }),
);
const COUNT = '(?:an? )?(\\d{1,3}|an?|one|two|couple|three|few|several|four|five|six)(?: of)?';
const MONTH_AND_YEAR = `(${MONTH})(?:,? (${YEAR}))?`;
const UNIT = '(hour|day|week|fortnight|month|quarter|year)s?';

const indexIn = (names: string[], word: string) =>
  names.findIndex((name) => name.toLowerCase().startsWith(word.slice(0, 3).toLowerCase()));
const countOf = (word: string) => COUNTS.get(word.toLowerCase()) ?? Number(word);

const date = (year: number, month: number, day = 1) => Date.UTC(year, month, day);
const oneDay = (from: number): Days => ({ from, to: from + DAY_MS });

/** Calendar arithmetic around one day. */
function calendarAt(today: number) {
  const at = new Date(today);
  const [year, month, day] = [at.getUTCFullYear(), at.getUTCMonth(), at.getUTCDate()];
  const monday = today - ((at.getUTCDay() + 6) % 7) * DAY_MS;
  const months = (first: number, count = 1): Days => ({ from: date(year, first), to: date(year, first + count) });
  const unit = (name: string, offset: number): Days => {
    if (name === 'day') return oneDay(today + offset * DAY_MS);
    if (name === 'week') return { from: monday + offset * 7 * DAY_MS, to: monday + (offset + 1) * 7 * DAY_MS };
    if (name === 'weekend') return { from: monday + (5 + offset * 7) * DAY_MS, to: monday + (7 + offset * 7) * DAY_MS };
    if (name === 'month') return months(month + offset);
    if (name === 'quarter') return months(3 * (Math.floor(month / 3) + offset), 3);
    return months(12 * offset, 12);
  };
  /** The last one that has begun, unless its year is named. */
  const latest = (make: (year: number) => Days, named?: string): Days => {
    if (named) return make(Number(named));
    const days = make(year);
    return days.from > today ? make(year - 1) : days;
  };
  const back = (name: string, count: number): number => {
    if (name === 'day') return today - count * DAY_MS;
    if (name === 'week') return today - 7 * count * DAY_MS;
    if (name === 'fortnight') return today - 14 * count * DAY_MS;
    const earlier = month - count * { month: 1, quarter: 3, year: 12 }[name as 'month'];
    return date(year, earlier, Math.min(day, new Date(date(year, earlier + 1, 0)).getUTCDate()));
  };
  return { year, month, day, today, unit, latest, back };
}

type Calendar = ReturnType<typeof calendarAt>;

const monthsFrom = ({ latest }: Calendar, first: number, count: number, year?: string): Days =>
  latest((inYear) => ({ from: date(inYear, first), to: date(inYear, first + count) }), year);
const ofMonth = (calendar: Calendar, name: string, year?: string): Days =>
  monthsFrom(calendar, indexIn(MONTHS, name), 1, year);

/** The latest of these days that the calendar has. "31 June" is no time at all. */
const firstReal = (days: number[], dayOfMonth: number): Days =>
  oneDay(days.find((each) => new Date(each).getUTCDate() === dayOfMonth) ?? Number.NaN);

/** From one 29 February to the next, at most. */
const LEAP_YEARS = 8;

function dayOfMonth({ year, today }: Calendar, day: string, month: number, named?: string): Days | null {
  const asked = Number(day);
  if (month < 0 || month > 11 || asked < 1 || asked > 31) return null;
  if (named) return firstReal([date(Number(named.length === 2 ? `20${named}` : named), month, asked)], asked);
  const days = Array.from({ length: LEAP_YEARS + 2 }, (_, ago) => date(year - ago, month, asked));
  const past = days.filter((each) => each <= today);
  return firstReal(past, asked);
}

function dayOfWeek({ today }: Calendar, which: string | undefined, name: string): Days {
  const ago = (new Date(today).getUTCDay() - indexIn(WEEKDAYS, name) + 7) % 7;
  if (which === 'next') return oneDay(today + (7 - ago) * DAY_MS);
  return oneDay(today - (ago || (which === 'last' ? 7 : 0)) * DAY_MS);
}

const SEASONS = ['winter', 'spring', 'summer', 'autumn'];

type Reading = (calendar: Calendar, ...parts: string[]) => Days | null;

/** The first that fits says what is meant. "x" marks those that are words of another kind without a "since" or "in" before. */
const POINTS: [pattern: string, read: Reading, needsLead?: 'x'][] = [
  ['today|tonight|this (?:morning|afternoon|evening)', ({ unit }) => unit('day', 0)],
  ['(?:the )?day before yesterday', ({ unit }) => unit('day', -2)],
  ['(?:the )?day after tomorrow', ({ unit }) => unit('day', 2)],
  ['yesterday(?: (?:morning|afternoon|evening))?|last night', ({ unit }) => unit('day', -1)],
  ['tomorrow', ({ unit }) => unit('day', 1)],
  ['(?:the )?(week|month|quarter|year) before last', ({ unit }, name) => unit(name!, -2)],
  [
    `(?:the )?(?:last|past|previous|recent) ${COUNT} ${UNIT}`,
    ({ back, today }, count, name) =>
      name === 'hour' ? null : { from: back(name!, countOf(count!)), to: today + DAY_MS },
  ],
  [
    '(?:the )?(this|current|last|previous|next) (week(?:end)?|month|quarter|year)',
    ({ unit }, which, name) => unit(name!, /this|current/i.test(which!) ? 0 : /next/i.test(which!) ? 1 : -1),
  ],
  ['(?:the )?weekend', ({ unit, today }) => unit('weekend', [0, 6].includes(new Date(today).getUTCDay()) ? 0 : -1)],
  ['(?:the )?(week|month|year)(?! (?:of|from|beginning|starting)\\b)', ({ unit }, name) => unit(name!, 0), 'x'],
  [
    `${COUNT} ${UNIT} ago`,
    (calendar, count, name) => {
      if (name === 'hour') return calendar.unit('day', 0);
      const then = calendarAt(calendar.back(name!, countOf(count!)));
      return then.unit(name === 'fortnight' ? 'week' : name!, 0);
    },
  ],
  [
    `Q([1-4])(?:(?: of)? (${YEAR}))?`,
    (calendar, quarter, year) => monthsFrom(calendar, 3 * Number(quarter) - 3, 3, year),
  ],
  [
    `(?:the )?${ORDINAL}(?: and | to | until | till | ?[–-] ?)(?:the )?${ORDINAL}(?: of)? ${MONTH_AND_YEAR}`,
    (calendar, first, last, month, year) => {
      const [begin, end] = [first, last].map((day) => dayOfMonth(calendar, day!, indexIn(MONTHS, month!), year));
      return begin && end && begin.from < end.to ? { from: begin.from, to: end.to } : null;
    },
  ],
  [`(${YEAR})-(\\d\\d)-(\\d\\d)`, (calendar, year, month, day) => dayOfMonth(calendar, day!, Number(month) - 1, year)],
  [
    `(\\d{1,2})([./])(\\d{1,2})\\2(${YEAR}|\\d\\d(?!\\d))?`,
    (calendar, day, _sign, month, year) => dayOfMonth(calendar, day!, Number(month) - 1, year),
  ],
  [`(\\d{1,2})[./](\\d{1,2})(?![\\d%])`, (calendar, day, month) => dayOfMonth(calendar, day!, Number(month) - 1), 'x'],
  [
    `(?:the )?${ORDINAL}(?: of)? ${MONTH_AND_YEAR}`,
    (calendar, day, month, year) => dayOfMonth(calendar, day!, indexIn(MONTHS, month!), year),
  ],
  [
    `(${MONTH}) (?:the )?${ORDINAL}(?![\\d:])(?:,? (${YEAR}))?`,
    (calendar, month, day, year) => dayOfMonth(calendar, day!, indexIn(MONTHS, month!), year),
  ],
  [
    '(?:the )?(\\d{1,2})(?:st|nd|rd|th)\\b',
    ({ year, month, today }, asked) => {
      const day = Number(asked);
      const days = [0, 1, 2].map((ago) => date(year, month - ago, day)).filter((each) => each <= today);
      // "On the 99th percentile"
      return day > 31 ? null : firstReal(days, day);
    },
    'x',
  ],
  [`(?:(?:this|last) )?(May|March)(?: (${YEAR}))?`, ofMonth, 'x'],
  [`(?:(?:this|last|the month of) )?(?!ma[ry])(${MONTH})(?: (${YEAR}))?`, ofMonth],
  [
    `(${WEEKDAYS.join('|')}) (?:of )?(last|this) week`,
    ({ unit }, name, which) => {
      const { from } = unit('week', which === 'last' ? -1 : 0);
      return oneDay(from + ((indexIn(WEEKDAYS, name!) + 6) % 7) * DAY_MS);
    },
  ],
  [`(?:(this|last|next|past) )?(${WEEKDAYS.join('|')})${PART_OF_DAY}`, dayOfWeek],
  [`(?:(this|last|next|past) )?(${shortened(WEEKDAYS).join('|')})${PART_OF_DAY}`, dayOfWeek, 'x'],
  [
    `(?:(?:this|last|the) )?(spring|summer|autumn|fall|winter)(?: (${YEAR}))?`,
    (calendar, name, year) =>
      monthsFrom(calendar, 3 * SEASONS.indexOf(name!.toLowerCase().replace('fall', 'autumn')) - 1, 3, year),
    'x',
  ],
  ['christmas', ({ latest }) => latest((inYear) => ({ from: date(inYear, 11, 24), to: date(inYear, 11, 27) }))],
  ["new year(?:[’']s(?: (?:day|eve))?)?", ({ latest }) => latest((inYear) => oneDay(date(inYear, 0)))],
  [`(${YEAR})`, (calendar, year) => monthsFrom(calendar, 0, 12, year), 'x'],
];

const RULES = POINTS.map(([pattern, read, needsLead]) => ({
  pattern: new RegExp(`(?:${pattern})(?![\\p{L}\\p{N}])`, 'iuy'),
  read,
  needsLead: needsLead !== undefined,
}));

interface Read extends Days {
  end: number;
}

function readPoint(calendar: Calendar, text: string, at: number, hasLead: boolean): Read | null {
  for (const { pattern, read, needsLead } of RULES) {
    pattern.lastIndex = at;
    const match = pattern.exec(text);
    if (!match || (needsLead && !hasLead && !/^(?:this|last) /i.test(match[0]))) continue;
    const days = read(calendar, ...match.slice(1));
    if (days) return { ...days, end: pattern.lastIndex };
  }
  return null;
}

/** "What is she up to this week?" names no end. */
const LEAD =
  /(?:(between|from)|(since|from|after|before|until|till|by|(?<!(?:\b(?:been|get|gets|got|getting)|(?:\b(?:is|are|was|were)|['’](?:s|re))(?: (?!\p{L}+ed\b|done\b)\p{L}+)?) )up to)|in|on|during|over|within|for|of|at|as of|around)(?: the)? /iuy;
const AND = /\s*(?:and|to|until|till|through|up to|–|—|-)\s*(?:the )?/iuy;
const WORD_START = /(?<![\p{L}\p{N}.,/-])[\p{L}\p{N}]/gu;
const RECENT = /\b(?:recent(?:ly)?|lately)\b/i;
const RECENT_MS = 14 * DAY_MS;
/** "Last month" is one of the calendar. "In the last month" and "the past month" end now. */
const ROLLING = /\b(?:(?:in|over|within|during|for) the last|(?:the )?past) (week|fortnight|month|quarter|year)\b/i;
const HOURS = /\b(?:in )?(?:the )?(?:last|past) (?:(\d{1,3}) )?hours?\b/i;

/** "Since the summer party" begins with a season, and names what no calendar knows. */
const UNTIL_THE = /^(?:since|before|after|until|till) the $/i;
const OCCASION =
  /^ (?!(?:began|begins?|start(?:s|ed)?|end(?:s|ed)?|please|exactly|already|now|too|then|again)\b)\p{L}+\W*$/iu;

export interface NamedTime extends Span {
  /** The words that name it. */
  words: string;
}

function readTime(text: string, { now, zone }: Clock): NamedTime | undefined {
  const hours = HOURS.exec(text);
  if (hours) return { words: hours[0], ...lastMs(Number(hours[1] ?? 1) * HOUR_MS, now) };
  const wallNow = wallTimeOf(now, zone);
  const calendar = calendarAt(wallNow - (wallNow % DAY_MS));
  const spanOf = ({ from, to }: Days): Span => ({
    from: Number.isFinite(from) ? instantOf(from, zone) : from,
    to: Number.isFinite(to) ? instantOf(to, zone) : to,
  });

  const [words, unit] = ROLLING.exec(text) ?? [];
  if (words) return { words, ...spanOf({ from: calendar.back(unit!.toLowerCase(), 1), to: calendar.today + DAY_MS }) };
  for (const { index } of text.matchAll(WORD_START)) {
    LEAD.lastIndex = index;
    const lead = LEAD.exec(text);
    const point = readPoint(calendar, text, lead ? LEAD.lastIndex : index, lead !== null);
    if (!point) continue;
    if (lead && UNTIL_THE.test(lead[0]) && OCCASION.test(text.slice(point.end))) return undefined;
    const [, pair, bound = pair] = lead ?? [];
    const named = (days: Days, end = point.end) => ({ words: text.slice(index, end), ...spanOf(days) });
    const week = /^of /i.test(lead?.[0] ?? '') && /(?:\b(?:in )?the )?\bweek $/i.exec(text.slice(0, index));
    if (week) {
      return { words: text.slice(week.index, point.end), ...spanOf(calendarAt(point.from).unit('week', 0)) };
    }
    if (pair && point.to - point.from > DAY_MS && /\d\D+\d/.test(text.slice(index, point.end))) return named(point);
    if (pair || !lead || /^(?:in|on) /i.test(lead[0])) {
      AND.lastIndex = point.end;
      const second = AND.test(text) ? readPoint(calendar, text, AND.lastIndex, pair !== undefined) : null;
      if (second) {
        return named({ from: Math.min(point.from, second.from), to: Math.max(point.to, second.to) }, second.end);
      }
    }
    if (/since|from/i.test(bound ?? '')) return named({ from: point.from, to: Infinity });
    if (/after/i.test(bound ?? '')) return named({ from: point.to, to: Infinity });
    if (/before/i.test(bound ?? '')) return named({ from: -Infinity, to: point.from });
    if (/until|till|by|up to/i.test(bound ?? '')) return named({ from: -Infinity, to: point.to });
    return named(point);
  }
  const recent = RECENT.exec(text);
  return recent ? { words: recent[0], ...lastMs(RECENT_MS, now) } : undefined;
}

/** The time that a question names, if any. "31 June" is none. */
export function timeNamedIn(text: string, clock: Clock): NamedTime | undefined {
  const named = readTime(text, clock);
  return named && !Number.isNaN(named.from) && !Number.isNaN(named.to) ? named : undefined;
}

/** Such as "in March 2027", for a heading. */
export function nameOfSpan({ from, to }: Span, { now, zone }: Clock): string {
  const wallNow = wallTimeOf(now, zone);
  const today = wallNow - (wallNow % DAY_MS);
  const shown = (wall: number, options: Intl.DateTimeFormatOptions) =>
    new Intl.DateTimeFormat('en-GB', { timeZone: 'UTC', ...options }).format(wall);
  const full = { day: 'numeric', month: 'long', year: 'numeric' } as const;
  const [first, end] = [from, to].map((time) => (Number.isFinite(time) ? wallTimeOf(time, zone) : time)) as [
    number,
    number,
  ];
  if (!Number.isFinite(first)) return `before ${shown(end, full)}`;
  if (end > wallNow && end <= today + DAY_MS && first === today) return 'today';
  if (end > today + DAY_MS && !Number.isFinite(to))
    return first % DAY_MS
      ? `since ${shown(first, { ...full, hour: '2-digit', minute: '2-digit' })}`
      : `since ${shown(first, full)}`;
  if (end - first === DAY_MS)
    return first === today - DAY_MS ? 'yesterday' : `on ${shown(first, { weekday: 'long', ...full })}`;
  const [begins, ends] = [new Date(first), new Date(end)];
  if (begins.getUTCDate() === 1 && ends.getUTCDate() === 1) {
    const months = 12 * (ends.getUTCFullYear() - begins.getUTCFullYear()) + ends.getUTCMonth() - begins.getUTCMonth();
    if (months === 1) return `in ${shown(first, { month: 'long', year: 'numeric' })}`;
    if (months === 12 && begins.getUTCMonth() === 0) return `in ${begins.getUTCFullYear()}`;
  }
  return `from ${shown(first, full)} to ${shown(end - 1, full)}`;
}
