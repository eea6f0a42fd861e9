import { setImmediate as nextTurn } from 'node:timers/promises';
import { clockBack } from '../core/clock-back';
import type { Database } from '../core/database';
import { perServer } from '../core/per-server';
import { alarm } from '../core/timers';
import { expireAutomationApprovals, failLostCalls } from './decisions';
import { settleRoomRuns, startWaitingRuns } from './dispatch';
import { pollDueFeeds } from './feeds';
import { sendDueLetters } from './outbox';
import { removeSomeHistory } from './remove';
import { bringBackSchedules, fireDueSchedules } from './schedules';
import { removeLooseUploads } from './uploads';
import { leaveOutMissedRuns, notifyOfWaitingRuns } from './waiting-runs';
import { clockSignal, errands, reportFault } from './wake';

/** For what is due and has to wait for its turn, or for a store that takes nothing. */
const RETRY_MS = 1000;

const nextTime = (db: Database) =>
  db
    .prepare<[], number | null>(
      `SELECT min(at) FROM (
         SELECT min(next_run_at) AS at FROM automation_triggers WHERE next_run_at IS NOT NULL
         UNION ALL SELECT min(next_look_at) FROM automation_feeds
         UNION ALL SELECT min(next_try_at) FROM automation_deliveries WHERE next_try_at IS NOT NULL
         UNION ALL SELECT min(expires_at) FROM automation_approvals WHERE is_pending = 1
         UNION ALL SELECT min(deadline_at) FROM automation_runs INDEXED BY live_automation_runs
           WHERE step IS NOT NULL AND step = 'agent' AND room_id IS NOT NULL)`,
    )
    .pluck()
    .get() ?? Number.POSITIVE_INFINITY;

/** One timer over the stored times. Everything that waits is a row, so a new server goes on by looking. */
export const automationClock = perServer((ctx) => {
  let isWoken = false;
  let looking: Promise<void> | null = null;
  const wakeIn = alarm(ctx, wake);
  let waitMs = RETRY_MS;

  function planNextLook(): void {
    waitMs = nextTime(ctx.db) - Date.now();
  }

  const lookBack = clockBack();
  async function followClock(): Promise<void> {
    const back = lookBack();
    if (back === 0) return;
    ctx.db.prepare('UPDATE automation_feeds SET next_look_at = next_look_at - ?').run(back);
    ctx.db
      .prepare('UPDATE automation_deliveries SET next_try_at = next_try_at - ? WHERE next_try_at IS NOT NULL')
      .run(back);
    await bringBackSchedules(ctx);
  }

  const chores = [
    followClock,
    settleRoomRuns,
    expireAutomationApprovals,
    leaveOutMissedRuns,
    fireDueSchedules,
    pollDueFeeds,
    startWaitingRuns,
    notifyOfWaitingRuns,
    sendDueLetters,
    removeSomeHistory,
    removeLooseUploads,
    planNextLook,
  ];

  async function lookWhileWoken(): Promise<void> {
    while (ctx.isOpen() && isWoken) {
      await nextTurn();
      isWoken = false;
      for (const chore of chores) {
        try {
          if (ctx.isOpen()) await chore(ctx);
        } catch (error) {
          // The others go on; this one is tried again.
          reportFault(ctx, error);
        }
      }
    }
    looking = null;
    wakeIn(waitMs > 0 ? waitMs : RETRY_MS);
  }

  function wake(): void {
    isWoken = true;
    if (ctx.isOpen()) looking ??= lookWhileWoken();
  }

  clockSignal(ctx).on('wake', wake);
  ctx.events.on('listening', () => {
    failLostCalls(ctx);
    wake();
  });

  return {
    /** Looks now, and waits until all that was due has been done. */
    async catchUp(): Promise<void> {
      wake();
      while (looking || errands(ctx).size > 0) await Promise.all([looking, ...errands(ctx).values()]);
    },
  };
});
