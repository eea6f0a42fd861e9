import { afterEach, expect, test, vi } from 'vitest';
import { timeAgo } from './time-ago';

afterEach(() => void vi.useRealTimers());

test('ages are rounded to the nearest unit', () => {
  const now = 1_700_000_000_000;
  vi.useFakeTimers({ now });
  const minute = 60;
  const hour = 60 * minute;
  const ages: [number, string][] = [
    [-500, 'just now'],
    [59, 'just now'],
    [89, '1m ago'],
    [90, '2m ago'],
    [59.5 * minute, '1h ago'],
    [47 * hour, '47h ago'],
    [48 * hour, '2d ago'],
    [60 * hour, '3d ago'],
  ];
  for (const [seconds, text] of ages) expect(timeAgo(now - seconds * 1000), `${seconds}s`).toBe(text);
  expect(timeAgo(0)).toBe('—');
  expect(timeAgo(null)).toBe('—');
});
