import { formatDate } from '../../lib/format-date';

const CLOCK = { hour: 'numeric', minute: '2-digit' } as const;

/** The time of day of a post or a direct message. */
export const formatTime = (ts: number): string => new Date(ts).toLocaleTimeString(undefined, CLOCK);

/** The same for all times of one day. */
export function dayKey(ts: number): string {
  const date = new Date(ts);
  return [date.getFullYear(), date.getMonth(), date.getDate()].join('-');
}

/** "Today", "Yesterday", or the date with its weekday. */
export function dayLabel(ts: number, format: Intl.DateTimeFormatOptions = { month: 'long' }): string {
  const day = new Date();
  if (dayKey(ts) === dayKey(day.getTime())) return 'Today';
  if (dayKey(ts) === dayKey(day.setDate(day.getDate() - 1))) return 'Yesterday';
  return new Date(ts).toLocaleDateString(undefined, { weekday: 'long', day: 'numeric', ...format });
}

export function formatRelative(ts: number, now = Date.now()): string {
  const minutes = Math.round((now - ts) / 60_000);
  if (minutes < 1) return 'just now';
  if (minutes < 60) return `${minutes}m ago`;
  const hours = Math.round(minutes / 60);
  return hours < 24 ? `${hours}h ago` : formatDate(ts);
}
