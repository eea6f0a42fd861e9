import type { ServerContext } from '../core/app';
import { isStoreDown } from '../core/database';
import { transaction } from '../core/transaction';
import { addActivity } from './activity';
import { automationById, MINUTE_MS } from './automation';
import { loadRecurrence, readSchedule } from './recurrence';
import { noteLimit, queueRun, runsLeft } from './transitions';
import { type ScheduleSettings, settingsOf, type TriggerRow, triggerById, updateTrigger } from './trigger';
import { pacer, reportFault } from './wake';

/** A time that is reached later than this was missed. */
const GRACE_MS = 2 * MINUTE_MS;
/** A schedule of every minute has that many in a week. */
const MAX_COUNTED = 10_000;
/** Of one transaction. */
const MAX_RUNS_AT_ONCE = 20;

type Pace = ReturnType<typeof pacer>;

/** The trigger's times up to now, oldest first, and its next one. */
async function timesDue(trigger: TriggerRow, pace: Pace) {
  const now = Date.now();
  const after = readSchedule(settingsOf<ScheduleSettings>(trigger), trigger.anchor_at);
  const times: number[] = [];
  let next = trigger.next_run_at;
  while (next !== null && next <= now) {
    times.push(next);
    next = after(times.length === MAX_COUNTED ? Math.max(next, now - GRACE_MS) : next);
    await pace();
  }
  return { times, next, now };
}

const hasQueuedRun = ({ db }: ServerContext, { id, automation_id }: TriggerRow) =>
  db
    .prepare(
      `SELECT 1 FROM automation_runs INDEXED BY live_automation_runs
       WHERE automation_id = ? AND step IS NOT NULL AND trigger_id = ? AND status = 'queued'`,
    )
    .get(automation_id, id) !== undefined;

/** Which of the times get a run. */
function chosen(ctx: ServerContext, trigger: TriggerRow, times: number[], now: number): number[] {
  const { misfirePolicy } = settingsOf<ScheduleSettings>(trigger);
  if (misfirePolicy === 'catch_up') return times;
  // The run that still waits is the one for when the agent is back.
  if (hasQueuedRun(ctx, trigger)) return [];
  return misfirePolicy === 'run_once' || now - times.at(-1)! <= GRACE_MS ? times.slice(-1) : [];
}

/** Each transaction makes runs and moves the trigger's next time past them, so a time has one run whatever happens. */
async function fire(ctx: ServerContext, id: string, pace: Pace): Promise<void> {
  const { db } = ctx;
  const trigger = triggerById(db, id);
  if (!trigger?.next_run_at || trigger.next_run_at > Date.now()) return;
  const { times, next, now } = await timesDue(trigger, pace);
  let expected: number | null = trigger.next_run_at;
  const isUnchanged = () => {
    const stored = triggerById(db, id);
    return stored?.next_run_at === expected && stored.settings === trigger.settings;
  };
  if (!isUnchanged()) return;
  const automation = automationById(db, trigger.automation_id)!;
  const wanted = chosen(ctx, trigger, times, now);
  const granted = wanted.slice(0, Math.max(0, runsLeft(db, automation)));
  const leftOut = times.length - granted.length;

  for (let at = 0; isUnchanged(); at += MAX_RUNS_AT_ONCE) {
    const rest = granted[at + MAX_RUNS_AT_ONCE];
    expected = rest ?? next;
    transaction(ctx, () => {
      for (const scheduledFor of granted.slice(at, at + MAX_RUNS_AT_ONCE)) {
        queueRun(ctx, automation, {
          source: 'schedule',
          message: 'A scheduled time has come.',
          triggerId: id,
          scheduledFor,
        });
      }
      updateTrigger(db, id, { next_run_at: expected });
      if (rest !== undefined) return;
      const isLimited = granted.length < wanted.length;
      if (leftOut > (isLimited ? 1 : 0)) {
        const count = times.length < MAX_COUNTED ? leftOut : `At least ${leftOut}`;
        const message = `${count} missed ${leftOut === 1 ? 'time was' : 'times were'} left out.`;
        addActivity(db, automation.id, 'trigger_missed', message);
      }
      if (isLimited) noteLimit(db, automation);
    });
    await pace();
    if (rest === undefined) return;
  }
}

export async function fireDueSchedules(ctx: ServerContext): Promise<void> {
  const { db } = ctx;
  const due = db
    .prepare<[number], Pick<TriggerRow, 'id' | 'automation_id'>>(
      'SELECT id, automation_id FROM automation_triggers WHERE next_run_at <= ? ORDER BY next_run_at',
    )
    .all(Date.now());
  if (due.length === 0) return;
  await loadRecurrence();
  const pace = pacer();
  for (const { id, automation_id } of due) {
    try {
      await fire(ctx, id, pace);
    } catch (error) {
      if (!db.open || isStoreDown(error)) throw error;
      reportFault(ctx, error);
      if (!updateTrigger(db, id, { next_run_at: null, enabled: 0 })) continue;
      addActivity(db, automation_id, 'trigger_failed', 'A schedule can’t be read any more, so it was switched off.');
    }
  }
}
