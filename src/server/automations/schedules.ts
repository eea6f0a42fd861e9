import type { AgentToolInfo } from '../../common/worker';
import type { ServerContext } from '../core/app';
import { type Database, isStoreDown } from '../core/database';
import { transaction } from '../core/transaction';
import { hasBackend } from '../hosted/backends';
import { awaySince } from '../machines/away';
import { isOnline, type MachineRow, machineById, machineName } from '../machines/machine';
import { hasNotice } from '../notices/notice';
import { seatsOf } from '../rooms/seat';
import { latestRunOf } from '../runs/run';
import { activityOf, addActivity } from './activity';
import { type AutomationRow, automationById, DAY_MS, HOUR_MS, MINUTE_MS } from './automation';
import { loadRecurrence } from './recurrence';
import { type AutomationRunRow, liveRunsOf, updateRun } from './run';
import { endRun, isQueued, noteLimit, queueRun, runsLeft } from './transitions';
import { type ScheduleSettings, settingsOf, type TriggerRow, timesSince, triggerById, updateTrigger } from './trigger';
import { noteTrouble, notifyOfTrouble } from './troubles';
import { pacer, reportFault } from './wake';

/** A time that is reached later than this was missed. */
const GRACE_MS = 2 * MINUTE_MS;
/** A machine that was last seen this long before the server started wasn't there either. */
const MAX_STOP_MS = 15 * MINUTE_MS;
/** From one time to the next, a person would wait a day or more. */
const RARE_MS = 20 * HOUR_MS;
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

/** Whether the machine that is there can't start the agent. One that hasn't looked for its tools yet names none. */
function lacksTool({ agents }: MachineRow, { room_id, backend }: AutomationRow): boolean {
  const tools: AgentToolInfo[] = JSON.parse(agents);
  return !room_id && tools.length > 0 && !hasBackend(tools, backend);
}

/** The session's agent that takes its runs. */
const seatFor = (db: Database, { room_id, agent_id }: AutomationRow) =>
  room_id ? seatsOf(db, room_id).find(({ id }) => id === agent_id) : undefined;

/** The computer that its next run has to wait for. An agent on this server is started when it is needed. */
function machineOf(db: Database, automation: AutomationRow) {
  if (automation.notification_only) return undefined;
  const seat = seatFor(db, automation);
  // It waits for that agent, not for the machine.
  if (seat?.status === 'running') return undefined;
  const machineId = automation.room_id ? seat?.machine_id : automation.machine_id;
  const machine = machineId ? machineById(db, machineId) : undefined;
  return machine?.hosted_agent ? undefined : machine;
}

/** Of its machine, while that isn't there or can't start it; null also where it may be back in a moment. */
function goneSince(ctx: ServerContext, { automation_id }: { automation_id: string }): number | null {
  const automation = automationById(ctx.db, automation_id)!;
  const machine = machineOf(ctx.db, automation);
  if (!machine) return null;
  // Nobody knows since when. A run has its machine look for the tool, so one is tried each hour.
  if (isOnline(ctx, machine.id)) return lacksTool(machine, automation) ? Date.now() - HOUR_MS : null;
  const since = awaySince(ctx)(machine.id);
  if (Date.now() - since <= GRACE_MS) return null;
  // While this server stood still for a while, its machines were there.
  return since - machine.last_seen_at < MAX_STOP_MS ? since : machine.last_seen_at;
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

/** Of a schedule that comes again within hours nobody misses a time. */
function notifyOfMissedRun(ctx: ServerContext, automationId: string, time: number, next: number | null): void {
  if (next !== null && next - time < RARE_MS) return;
  const automation = automationById(ctx.db, automationId)!;
  const body =
    'Neither Nuvra nor its machine was there at that time. “If a run was missed” on its trigger can make up for it.';
  notifyOfTrouble(ctx, automation, { title: `${automation.name} left out a run`, body, tab: 'triggers' });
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
  const left = Math.max(0, runsLeft(db, automation));
  // An alert runs no agent, so the limit only keeps it from making up for all that it missed.
  const granted = automation.notification_only ? wanted.slice(-Math.max(1, left)) : wanted.slice(0, left);
  const leftOut = times.length - granted.length;
  const isOnce = settingsOf<ScheduleSettings>(trigger).misfirePolicy === 'run_once';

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
      const waiting = isOnce && goneSince(ctx, trigger) !== null ? waitingRunOf(ctx, trigger) : undefined;
      // What runs once the machine is back stands for the latest time.
      if (waiting) updateRun(db, waiting.id, { scheduled_for: times.at(-1) });
      const isLimited = granted.length < wanted.length;
      if (leftOut > (isLimited ? 1 : 0)) {
        const count = times.length < MAX_COUNTED ? leftOut : `At least ${leftOut}`;
        const message = `${count} missed ${leftOut === 1 ? 'time was' : 'times were'} left out.`;
        const isSaid = times.length === 1 && activityOf(db, automation.id, 1)[0]?.kind === 'trigger_missed';
        if (!isSaid) addActivity(db, automation.id, 'trigger_missed', message);
      }
      if (isLimited) noteLimit(ctx, automation);
      else if (granted.length === 0 && now - times.at(-1)! > GRACE_MS && !waitingRunOf(ctx, trigger)) {
        notifyOfMissedRun(ctx, automation.id, times.at(-1)!, next);
      }
    });
    await pace();
    if (rest === undefined) return;
  }
}

/** The choice to skip missed times also holds where only the machine was away, or lacked the agent's tool. */
export function leaveOutMissedRuns(ctx: ServerContext): void {
  const { db } = ctx;
  const waiting = db
    .prepare<[number], AutomationRunRow>(
      `SELECT r.* FROM automation_runs r INDEXED BY live_automation_runs JOIN automation_triggers t ON t.id = r.trigger_id
       WHERE r.step IS NOT NULL AND r.status = 'queued' AND r.scheduled_for < ? AND t.settings ->> 'misfirePolicy' = 'skip'`,
    )
    .all(Date.now() - GRACE_MS);
  for (const run of waiting) {
    if (goneSince(ctx, run) === null) continue;
    const { machine_id, room_id } = automationById(db, run.automation_id)!;
    // That of a session's agent is the agent's own.
    if (!room_id && machine_id && isOnline(ctx, machine_id)) {
      // Its owner has heard of that already.
      endRun(ctx, run.id, { status: 'cancelled', why: 'Its machine can’t start the agent, so the run was left out.' });
      continue;
    }
    endRun(ctx, run.id, { status: 'cancelled', why: 'Its machine was away, so the run was left out.' });
    notifyOfMissedRun(
      ctx,
      run.automation_id,
      run.scheduled_for!,
      triggerById(db, run.trigger_id!)?.next_run_at ?? null,
    );
  }
}

/** What keeps a run waiting; nothing where it is about to start. Who hears of it may not know the agent's session. */
function delayOf(ctx: ServerContext, run: AutomationRunRow, automation: AutomationRow) {
  const seat = seatFor(ctx.db, automation);
  if (seat?.status === 'running') {
    const since = latestRunOf(ctx.db, seat.room_id, seat.id)?.started_at ?? 0;
    // After an absence it goes through what has gathered, and this run has its turn soon.
    if (since > Date.now() - HOUR_MS) return null;
    const body =
      'The agent in its session has been busy for a while, or waits for somebody there. The run starts once it is free.';
    return { what: 'its agent', body };
  }
  const machine = machineOf(ctx.db, automation);
  if (!machine || isOnline(ctx, machine.id) || goneSince(ctx, run) === null) return null;
  return { what: 'its machine', body: `${machineName(ctx, machine.id)} is offline. The run starts once that is back.` };
}

/** A run that waits is no news while a computer sleeps for a moment, or where the next one comes within hours. */
export function notifyOfWaitingRuns(ctx: ServerContext): void {
  const { db } = ctx;
  const now = Date.now();
  const oldest = db
    .prepare<[number], AutomationRunRow>(
      `SELECT * FROM automation_runs WHERE seq IN (
         SELECT min(seq) FROM automation_runs INDEXED BY live_automation_runs
         WHERE step IS NOT NULL AND status = 'queued' GROUP BY automation_id HAVING min(created_at) < ?)`,
    )
    .all(now - HOUR_MS);
  for (const run of oldest) {
    const next = run.trigger_id ? triggerById(db, run.trigger_id)?.next_run_at : null;
    if (next && next - run.scheduled_for! < RARE_MS && now - run.created_at < DAY_MS) continue;
    const automation = automationById(db, run.automation_id)!;
    const delay = hasNotice(db, run.id) ? null : delayOf(ctx, run, automation);
    if (!delay) continue;
    notifyOfTrouble(ctx, automation, {
      title: `${automation.name} waits for ${delay.what}`,
      body: delay.body,
      tab: 'runs',
      subjectId: run.id,
    });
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
      if (!updateTrigger(db, id, { next_run_at: null, enabled: 0 })) continue;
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
