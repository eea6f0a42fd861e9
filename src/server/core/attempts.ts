/** Counts tries by key over a stretch of time, and says when there were too many. */
export interface Attempts {
  /** Counts one more. False when the limit is reached; a refused try doesn't prolong the wait. */
  take(key: string): boolean;
  forget(key: string): void;
}

export function createAttempts(limit: number, windowMs: number, now: () => number = Date.now): Attempts {
  const tries = new Map<string, { count: number; until: number }>();
  return {
    take(key) {
      const entry = tries.get(key);
      if (entry && entry.until > now()) {
        if (entry.count >= limit) return false;
        entry.count += 1;
        return true;
      }
      if (tries.size > 10_000) for (const [old, { until }] of tries) if (until <= now()) tries.delete(old);
      tries.set(key, { count: 1, until: now() + windowMs });
      return true;
    },
    forget: (key) => void tries.delete(key),
  };
}
