export const HOUR_MS = 3_600_000;
export const DAY_MS = 24 * HOUR_MS;

export interface Span {
  from: number;
  to: number;
}

/** The words by which a question names a time. */
export const NAMED_TIME =
  /\b(?:today|yesterday|(?:this|last|past) (?:week|month)|(?:last|past) \d{1,3} (?:hours|days|weeks)|recent(?:ly)?|lately)\b/i;

const UNITS: Record<string, number> = {
  hours: HOUR_MS,
  days: DAY_MS,
  week: 7 * DAY_MS,
  weeks: 7 * DAY_MS,
  month: 30 * DAY_MS,
};
const RECENT_MS = 14 * DAY_MS;

export const lastMs = (ms: number, now = Date.now()): Span => ({ from: now - ms, to: Infinity });

/** The span that `NAMED_TIME` found, by the server's calendar. Weeks begin on Monday. */
export function spanNamed(name: string, now = Date.now()): Span {
  const date = new Date(now);
  const day = (offset: number) => new Date(date.getFullYear(), date.getMonth(), date.getDate() + offset).getTime();
  const month = (offset: number) => new Date(date.getFullYear(), date.getMonth() + offset).getTime();
  const monday = -((date.getDay() + 6) % 7);
  const calendar: Record<string, Span> = {
    today: { from: day(0), to: day(1) },
    yesterday: { from: day(-1), to: day(0) },
    'this week': { from: day(monday), to: day(monday + 7) },
    'last week': { from: day(monday - 7), to: day(monday) },
    'this month': { from: month(0), to: month(1) },
    'last month': { from: month(-1), to: month(0) },
  };
  const [, count = 1, unit] = / (?:(\d+) )?(\w+)$/.exec(name) ?? [];
  return calendar[name] ?? lastMs(unit ? Number(count) * UNITS[unit]! : RECENT_MS, now);
}
