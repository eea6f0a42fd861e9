const CLOCK = { hour: 'numeric', minute: '2-digit' } as const;

/** The time of day of a post or a direct message. */
export const formatTime = (ts: number): string => new Date(ts).toLocaleTimeString(undefined, CLOCK);

/** The same for all times of one day. */
export function dayKey(ts: number): string {
  const date = new Date(ts);
  return [date.getFullYear(), date.getMonth(), date.getDate()].join('-');
}
