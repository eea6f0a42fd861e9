/** The group of the inbox that a time belongs to. */
export function dayLabel(time: number): string {
  const now = new Date();
  const daysAgo = (days: number) => new Date(now.getFullYear(), now.getMonth(), now.getDate() - days).getTime();
  if (time >= daysAgo(0)) return 'Today';
  if (time >= daysAgo(1)) return 'Yesterday';
  return time >= daysAgo(6) ? 'This week' : 'Earlier';
}
