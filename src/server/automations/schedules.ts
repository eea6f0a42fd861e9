import type { ServerContext } from '../core/app';
import { isStoreDown } from '../core/database';
import { transaction } from '../core/transaction';
import { activityOf, addActivity, changeActivity } from './activity';
import { automationById } from './automation';
import { noteLimit, runsLeft } from './daily-limit';
import { loadRecurrence } from './recurrence';
import { liveRunsOf, updateRun } from './run';
import { isQueued, queueRun } from './transitions';
import { type ScheduleSettings, settingsOf, type TriggerRow, timesSince, triggerById, updateTrigger } from './trigger';
import { noteTrouble } from './troubles';
import { GRACE_MS, goneSince, missingMachine, notifyOfMissedRun } from './waiting-runs';
import { pacer, reportFault } from './wake';

/** A schedule of every minute has that many in a week. */
const MAX_COUNTED = 10_000;
/** Of one transaction. */
const MAX_RUNS_AT_ONCE = 20;

type Pace = ReturnType<typeof pacer>;

/** The trigger's times up to now, oldest first, and its next one. */
async function timesDue(trigger: TriggerRow, pace: Pace) {
  const now = Date.now();
  const after = timesSince(settingsOf<ScheduleSettings>(trigger), trigger.anchor_at);
  const times: number[] = [];
  let next = trigger.next_run_at;
  while (next !== null && next <= now) {
    times.push(next);
    next = after(times.length === MAX_COUNTED ? Math.max(next, now - GRACE_MS) : next);
    await pace();
  }
  return { times, next, now };
}

/** Its run that hasn't begun. */
const waitingRunOf = (ctx: ServerContext, { id, automation_id }: TriggerRow) =>
  liveRunsOf(ctx.db, automation_id).find((run) => isQueued(run) && run.trigger_id === id);

/** Whether a time was left out since the machine went away: one such run tells enough. */
function hasLeftOneOut(ctx: ServerContext, { id, automation_id }: TriggerRow, since: number | null): boolean {
  if (since === null) return false;
  const isLeftOut = ctx.db.prepare(
    `SELECT 1 FROM automation_runs WHERE automation_id = ? AND trigger_id = ? AND scheduled_for > ?
     AND status = 'cancelled' AND started_at IS NULL`,
  );
  return isLeftOut.get(automation_id, id, since) !== undefined;
}

/** Which of the times get a run. */
function chosen(ctx: ServerContext, trigger: TriggerRow, times: number[], now: number): number[] {
  const { misfirePolicy } = settingsOf<ScheduleSettings>(trigger);
  if (misfirePolicy === 'catch_up') return times;
  if (waitingRunOf(ctx, trigger)) return [];
  if (misfirePolicy === 'run_once') return times.slice(-1);
  const isMissed = now - times.at(-1)! > GRACE_MS || hasLeftOneOut(ctx, trigger, goneSince(ctx, trigger));
  return isMissed ? [] : times.slice(-1);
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
  // One that has to wait for less than half the way to the next isn't left out.
  const left = Math.max(0, runsLeft(db, automation, now + ((next ?? now) - times.at(-1)!) / 2));
  // An alert runs no agent, so the limit only keeps it from making up for all that it missed.
  const granted = automation.notification_only ? wanted.slice(-Math.max(1, left)) : wanted.slice(0, left);
  const leftOut = times.length - granted.length;
  // While an earlier one waits, these are missed.
  const isLimited = granted.length < wanted.length && !waitingRunOf(ctx, trigger);
  const isOnce = settingsOf<ScheduleSettings>(trigger).misfirePolicy === 'run_once';

  for (let at = 0; isUnchanged(); at += MAX_RUNS_AT_ONCE) {
    const rest = granted[at + MAX_RUNS_AT_ONCE];
    expected = rest ?? next;
    transaction(ctx, () => {
      for (const scheduled_for of granted.slice(at, at + MAX_RUNS_AT_ONCE)) {
        const message = 'A scheduled time has come.';
        queueRun(ctx, automation, { source: 'schedule', message, trigger_id: id, scheduled_for });
      }
      updateTrigger(db, id, { next_run_at: expected });
      if (rest !== undefined) return;
      const waiting = isOnce && missingMachine(ctx, automation) ? waitingRunOf(ctx, trigger) : undefined;
      // What runs once the machine is back stands for the latest time.
      if (waiting) updateRun(db, waiting.id, { scheduled_for: times.at(-1) });
      if (leftOut > (isLimited ? 1 : 0)) {
        const [last] = activityOf(db, automation.id, 1);
        const before = last?.kind === 'trigger_missed' ? last : undefined;
        const sum = leftOut + Number(/\d+/.exec(before?.message ?? '0'));
        const count = times.length < MAX_COUNTED ? sum : `At least ${sum}`;
        const message = `${count} missed ${sum === 1 ? 'time was' : 'times were'} left out.`;
        if (before) changeActivity(db, before.seq, message);
        else addActivity(db, automation.id, 'trigger_missed', message);
      }
      if (isLimited) noteLimit(ctx, automation);
      else if (granted.length === 0 && now - times.at(-1)! > GRACE_MS && !waitingRunOf(ctx, trigger)) {
        notifyOfMissedRun(ctx, id, times.at(-1)!);
      }
    });
    await pace();
    if (rest === undefined) return;
  }
}

/** One that can't be read any more is switched off, and holds up none of the others. */
async function withEach(ctx: ServerContext, ids: string[], work: (id: string, pace: Pace) => unknown): Promise<void> {
  const { db } = ctx;
  if (ids.length === 0) return;
  await loadRecurrence();
  const pace = pacer();
  for (const id of ids) {
    try {
      await work(id, pace);
    } catch (error) {
      if (!db.open || isStoreDown(error)) throw error;
      reportFault(ctx, error);
      if (!updateTrigger(db, id, { next_run_at: null, enabled: 0, is_failing: 0 })) continue;
      noteTrouble(ctx, id, 'A schedule can’t be read any more, so it was switched off.');
    }
  }
}

/** After the clock was set back, each schedule's next time is the first from now on. One that had its run gets no other. */
export async function bringBackSchedules(ctx: ServerContext): Promise<void> {
  const { db } = ctx;
  const planned = db
    .prepare<[], string>('SELECT id FROM automation_triggers WHERE next_run_at IS NOT NULL')
    .pluck()
    .all();
  await withEach(ctx, planned, (id, pace) => {
    const trigger = triggerById(db, id);
    if (!trigger?.next_run_at) return;
    const now = Date.now();
    const anchor_at = Math.min(trigger.anchor_at, now);
    const next_run_at = timesSince(settingsOf<ScheduleSettings>(trigger), anchor_at)(now);
    if (next_run_at !== null && next_run_at < trigger.next_run_at) updateTrigger(db, id, { anchor_at, next_run_at });
    return pace();
  });
}

export async function fireDueSchedules(ctx: ServerContext): Promise<void> {
  const due = ctx.db
    .prepare<[number], string>('SELECT id FROM automation_triggers WHERE next_run_at <= ? ORDER BY next_run_at')
    .pluck()
    .all(Date.now());
  await withEach(ctx, due, (id, pace) => fire(ctx, id, pace));
}
