import type { ServerContext } from '../core/app';
import { isAway } from './away';

/** Whoever limits the time of work looks every minute. When that fails, this computer has slept. */
const ASLEEP_MS = 3 * 60_000;
/** Less isn't worth a write. */
const MIN_MS = 10_000;
/** What a machine has done while it was away is told when it is back. Until then its work has at least this much left. */
const LEFT_MS = 2 * 60_000;

/**
 * Limits are for time at work. At each look this answers by how much to move a deadline: by what its machine has lost
 * since the last look, because it was away or this computer slept. Null stands for this server.
 */
export function lostTime(ctx: ServerContext): () => (machineId: string | null, deadlineAt?: number) => number {
  let lookedAt = Date.now();
  return () => {
    const now = Date.now();
    const passed = now - lookedAt >= MIN_MS ? now - lookedAt : 0;
    if (passed > 0 || now < lookedAt) lookedAt = now;
    return (machineId, deadlineAt = Number.POSITIVE_INFINITY) => {
      if (isAway(ctx, machineId)) return Math.max(passed, now + LEFT_MS - deadlineAt);
      return passed > ASLEEP_MS ? passed : 0;
    };
  };
}
