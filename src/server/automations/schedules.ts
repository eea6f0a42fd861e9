import type { ServerContext } from '../core/app';
import { isStoreDown } from '../core/database';
import { transaction } from '../core/transaction';
import { isOnline, machineById } from '../machines/machine';
import { seatsOf } from '../rooms/seat';
import { addActivity } from './activity';
import { automationById, DAY_MS, MINUTE_MS } from './automation';
import { loadRecurrence } from './recurrence';
import { type AutomationRunRow, liveRunsOf } from './run';
import { cancelRuns, endRun, isQueued, noteLimit, queueRun, runsLeft } from './transitions';
import { type ScheduleSettings, settingsOf, type TriggerRow, timesSince, triggerById, updateTrigger } from './trigger';
import { noteTrouble } from './troubles';
import { clockState, pacer, reportFault } from './wake';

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

const hasQueuedRun = ({ db }: ServerContext, { id, automation_id }: TriggerRow) =>
  db
    .prepare(
      `SELECT 1 FROM automation_runs INDEXED BY live_automation_runs
       WHERE automation_id = ? AND step IS NOT NULL AND trigger_id = ? AND status = 'queued'`,
    )
    .get(automation_id, id) !== undefined;

/** Whether the automation's agent has had no machine for a while. Those on this server are started when they are needed. */
function isMachineAway(ctx: ServerContext, { automation_id }: { automation_id: string }): boolean {
  const { machine_id, room_id, agent_id, notification_only } = automationById(ctx.db, automation_id)!;
  if (notification_only) return false;
  const seat = room_id ? seatsOf(ctx.db, room_id).find(({ id }) => id === agent_id) : undefined;
  // It waits for that agent, not for the machine.
  if (seat?.status === 'running') return false;
  const machineId = room_id ? seat?.machine_id : machine_id;
  const machine = machineId ? machineById(ctx.db, machineId) : undefined;
  if (!machine || machine.hosted_agent || isOnline(ctx, machine.id)) return false;
  // After a start of this server the machines take a moment to come back.
  return Date.now() - Math.max(machine.last_seen_at, clockState(ctx).openedAt) > GRACE_MS;
}

/** Which of the times get a run. */
function chosen(ctx: ServerContext, trigger: TriggerRow, times: number[], now: number): number[] {
  const { misfirePolicy } = settingsOf<ScheduleSettings>(trigger);
  if (misfirePolicy === 'catch_up') return times;
  // One that waits its turn isn't missed. One that waits for its machine gives way to the latest.
  if (hasQueuedRun(ctx, trigger) && !isMachineAway(ctx, trigger)) return [];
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
  const isOnlyLatest = settingsOf<ScheduleSettings>(trigger).misfirePolicy !== 'catch_up';
  const givesWay = (run: AutomationRunRow) => isOnlyLatest && isQueued(run) && run.trigger_id === id;
  // Those that give way to a newer time leave it their share of the daily limit.
  const freed = liveRunsOf(db, automation.id).filter((run) => givesWay(run) && run.created_at > now - DAY_MS).length;
  const granted = wanted.slice(0, Math.max(0, runsLeft(db, automation) + freed));
  const leftOut = times.length - granted.length;

  for (let at = 0; isUnchanged(); at += MAX_RUNS_AT_ONCE) {
    const rest = granted[at + MAX_RUNS_AT_ONCE];
    expected = rest ?? next;
    transaction(ctx, () => {
      if (granted.length > 0) {
        cancelRuns(ctx, automation.id, 'Its machine was away until a newer time came.', givesWay);
      }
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
      if (isLimited) noteLimit(ctx, automation);
    });
    await pace();
    if (rest === undefined) return;
  }
}

/** The choice to skip missed times also holds where only the machine was away. */
export function leaveOutMissedRuns(ctx: ServerContext): void {
  const { db } = ctx;
  const waiting = db
    .prepare<[number], AutomationRunRow>(
      `SELECT r.* FROM automation_runs r INDEXED BY live_automation_runs JOIN automation_triggers t ON t.id = r.trigger_id
       WHERE r.step IS NOT NULL AND r.status = 'queued' AND r.scheduled_for < ? AND t.settings ->> 'misfirePolicy' = 'skip'`,
    )
    .all(Date.now() - GRACE_MS);
  for (const run of waiting) {
    if (!isMachineAway(ctx, run)) continue;
    endRun(ctx, run.id, { status: 'cancelled', why: 'Its machine was away, so the run was left out.' });
  }
}

export async function fireDueSchedules(ctx: ServerContext): Promise<void> {
  const { db } = ctx;
  const due = db
    .prepare<[number], Pick<TriggerRow, 'id'>>(
      'SELECT id FROM automation_triggers WHERE next_run_at <= ? ORDER BY next_run_at',
    )
    .all(Date.now());
  if (due.length === 0) return;
  await loadRecurrence();
  const pace = pacer();
  for (const { id } of due) {
    try {
      await fire(ctx, id, pace);
    } catch (error) {
      if (!db.open || isStoreDown(error)) throw error;
      reportFault(ctx, error);
      if (!updateTrigger(db, id, { next_run_at: null, enabled: 0 })) continue;
      noteTrouble(ctx, id, 'A schedule can’t be read any more, so it was switched off.');
    }
  }
}
