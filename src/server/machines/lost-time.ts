import type { ServerContext } from '../core/app';
import { isOnline, machineById } from './machine';

/** Whoever limits the time of work looks every minute. When that fails, this computer has slept. */
const ASLEEP_MS = 3 * 60_000;
/** Less isn't worth a write. */
const MIN_MS = 10_000;

/**
 * Limits are for time at work. At each look this answers how much of the time since the last one a machine has lost: it
 * was away, or this computer slept. Null stands for this server.
 */
export function lostTime(ctx: ServerContext): () => (machineId: string | null) => number {
  let lookedAt = Date.now();
  function isAway(id: string | null): boolean {
    const machine = id ? machineById(ctx.db, id) : undefined;
    return machine !== undefined && !machine.hosted_agent && !isOnline(ctx, machine.id);
  }
  return () => {
    const passed = Date.now() - lookedAt;
    if (passed >= 0 && passed < MIN_MS) return () => 0;
    lookedAt = Date.now();
    return (machineId) => (passed > ASLEEP_MS || isAway(machineId) ? Math.max(0, passed) : 0);
  };
}
