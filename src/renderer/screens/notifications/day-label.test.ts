import { afterEach, expect, test, vi } from 'vitest';
import { dayLabel } from './day-label';

afterEach(() => void vi.useRealTimers());

test('notices are grouped by the days of the calendar', () => {
  vi.useFakeTimers({ now: new Date(2026, 2, 12, 9, 30) });
  const at = (day: number, hour: number, minute: number) => dayLabel(new Date(2026, 2, day, hour, minute).getTime());
  expect([at(12, 0, 0), at(11, 23, 59), at(11, 0, 0), at(10, 23, 59), at(6, 0, 0), at(5, 23, 59)]).toEqual([
    'Today',
    'Yesterday',
    'Yesterday',
    'This week',
    'This week',
    'Earlier',
  ]);
});
