/** Clocks of time zones. A wall time is a number of milliseconds whose UTC fields show what the clock there shows. */

const formats = new Map<string, Intl.DateTimeFormat | null>();
const MAX_ZONES = 600;

function formatOf(zone: string): Intl.DateTimeFormat | null {
  const known = formats.get(zone);
  if (known !== undefined) return known;
  let format: Intl.DateTimeFormat | null = null;
  try {
    format = new Intl.DateTimeFormat('en-GB', {
      timeZone: zone,
      hourCycle: 'h23',
      year: 'numeric',
      month: 'numeric',
      day: 'numeric',
      hour: 'numeric',
      minute: 'numeric',
      second: 'numeric',
    });
  } catch {}
  if (formats.size < MAX_ZONES) formats.set(zone, format);
  return format;
}

export const isTimeZone = (zone: unknown): zone is string => typeof zone === 'string' && formatOf(zone) !== null;

export const serverTimeZone = (): string => Intl.DateTimeFormat().resolvedOptions().timeZone;

export function wallTimeOf(instant: number, zone: string): number {
  const fields = Object.fromEntries(
    formatOf(zone)!
      .formatToParts(instant)
      .map(({ type, value }) => [type, +value]),
  );
  const { year, month, day, hour, minute, second } = fields;
  return Date.UTC(year!, month! - 1, day, hour, minute, second);
}

/** Of a time that the clock change skips or repeats, one of the two that it may be. */
export function instantOf(wallTime: number, zone: string): number {
  const guess = wallTime - (wallTimeOf(wallTime, zone) - wallTime);
  return guess + wallTime - wallTimeOf(guess, zone);
}
