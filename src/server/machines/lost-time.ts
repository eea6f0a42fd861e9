import type { ServerContext } from '../core/app';
import { perServer } from '../core/per-server';
import { every } from '../core/timers';
import { isAway } from './away';

/** Whoever limits the time of work looks every minute. When that fails, this computer has slept. */
const ASLEEP_MS = 3 * 60_000;
/** Less isn't worth a write. */
const MIN_MS = 10_000;
/** What a machine has done while it was away is told when it is back. Until then its work has at least this much left. */
const LEFT_MS = 2 * 60_000;

const NOTE_MS = 60_000;

/** When the server that ran before this one was last there. */
export const lastPresence = perServer((ctx): number => {
  const { db } = ctx;
  const before = db.prepare<[], number>('SELECT seen_at FROM server_presence').pluck().get();
  const note = () =>
    void db.prepare('INSERT OR REPLACE INTO server_presence (id, seen_at) VALUES (1, ?)').run(Date.now());
  every(ctx, NOTE_MS, note);
  return before ?? Date.now();
});

/**
 * Limits are for time at work. At each look this answers by how much to move a deadline: by what its machine has lost
 * since the last look, because it was away, a person was asked or this computer slept. Null stands for this server. The
 * first look is for the time since `lookedAt`.
 */
export function lostTime(
  ctx: ServerContext,
  lookedAt = Date.now(),
): () => (machineId: string | null, deadlineAt?: number, isAsking?: boolean) => number {
  return () => {
    const now = Date.now();
    const passed = now - lookedAt >= MIN_MS ? now - lookedAt : 0;
    if (passed > 0 || now < lookedAt) lookedAt = now;
    return (machineId, deadlineAt = Number.POSITIVE_INFINITY, isAsking = false) => {
      if (isAsking || isAway(ctx, machineId)) return Math.max(passed, now + LEFT_MS - deadlineAt);
      return passed > ASLEEP_MS ? passed : 0;
    };
  };
}
