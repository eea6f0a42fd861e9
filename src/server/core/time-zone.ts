/** Clocks of time zones. A wall time is a number of milliseconds whose UTC fields show what the clock there shows. */

const formats = new Map<string, Intl.DateTimeFormat | null>();
const MAX_ZONES = 600;

function formatOf(zone: string): Intl.DateTimeFormat | null {
  const known = formats.get(zone);
  if (known !== undefined) return known;
  let format: Intl.DateTimeFormat | null = null;
  try {
    format = new Intl.DateTimeFormat('sv-SE', { timeZone: zone, dateStyle: 'short', timeStyle: 'medium' });
  } catch {}
  if (formats.size < MAX_ZONES) formats.set(zone, format);
  return format;
}

export const isTimeZone = (zone: unknown): zone is string => typeof zone === 'string' && formatOf(zone) !== null;

export const serverTimeZone = (): string => Intl.DateTimeFormat().resolvedOptions().timeZone;

/** Such as "2027-03-04 09:00:00". */
export const wallText = (instant: number, zone: string): string => formatOf(zone)!.format(instant);

export const wallTimeOf = (instant: number, zone: string): number =>
  Date.parse(`${wallText(instant, zone).replace(' ', 'T')}Z`);

/** Of a time that the clock change skips or repeats, one of the two that it may be. */
export function instantOf(wallTime: number, zone: string): number {
  const guess = wallTime - (wallTimeOf(wallTime, zone) - wallTime);
  return guess + wallTime - wallTimeOf(guess, zone);
}
