/** Counts tries by key over a stretch of time, and says when there were too many. */
export interface Attempts {
  /** Counts one more. False when the limit is reached; a refused try doesn't prolong the wait. */
  take(key: string): boolean;
  /** Takes back one try that turned out to be no abuse. */
  refund(key: string): void;
  forget(key: string): void;
}

export function createAttempts(limit: number, windowMs: number): Attempts {
  const tries = new Map<string, { count: number; until: number }>();
  return {
    take(key) {
      // Entries stand in the order in which they end, so the sweep stops at the first live one.
      for (const [old, { until }] of tries) {
        if (until > Date.now()) break;
        tries.delete(old);
      }
      const entry = tries.get(key) ?? { count: 0, until: Date.now() + windowMs };
      if (entry.count >= limit) return false;
      entry.count += 1;
      tries.set(key, entry);
      return true;
    },
    refund(key) {
      const entry = tries.get(key);
      if (entry && --entry.count === 0) tries.delete(key);
    },
    forget: (key) => void tries.delete(key),
  };
}
