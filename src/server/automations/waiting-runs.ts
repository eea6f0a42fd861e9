import { DAY_MS, HOUR_MS, MINUTE_MS } from '../../common/durations';
import type { AgentToolInfo } from '../../common/worker';
import type { ServerContext } from '../core/app';
import type { Database } from '../core/database';
import { hasBackend } from '../hosted/backends';
import { awaySince } from '../machines/away';
import { isOnline, type MachineRow, machineById, machineName } from '../machines/machine';
import { hasNotice } from '../notices/notice';
import { seatsOf } from '../rooms/seat';
import { latestRunOf } from '../runs/run';
import { type AutomationRow, automationById } from './automation';
import { startsLeft } from './daily-limit';
import { loadRecurrence } from './recurrence';
import type { AutomationRunRow } from './run';
import { endAutomationRun } from './transitions';
import { type ScheduleSettings, settingsOf, TOLD, timesSince, triggerById, updateTrigger } from './trigger';
import { notifyOfTrouble } from './troubles';

/** A time that is reached later than this was missed. */
export const GRACE_MS = 2 * MINUTE_MS;
/** A machine that was last seen this long before the server started wasn't there either. */
const MAX_STOP_MS = 15 * MINUTE_MS;
/** From one time to the next, a person would wait a day or more. */
const RARE_MS = 20 * HOUR_MS;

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

/** Its machine, while that isn't there or can't start it. */
export function missingMachine(ctx: ServerContext, automation: AutomationRow): MachineRow | undefined {
  const machine = machineOf(ctx.db, automation);
  return machine && isOnline(ctx, machine.id) && !lacksTool(machine, automation) ? undefined : machine;
}

/** Of its machine; null also where that may be back in a moment. */
export function goneSince(ctx: ServerContext, { automation_id }: { automation_id: string }): number | null {
  const machine = missingMachine(ctx, automationById(ctx.db, automation_id)!);
  if (!machine) return null;
  // Nobody knows since when. A run has its machine look for the tool, so one is tried each hour.
  if (isOnline(ctx, machine.id)) return Date.now() - HOUR_MS;
  const since = awaySince(ctx)(machine.id);
  if (Date.now() - since <= GRACE_MS) return null;
  // While this server stood still for a while, its machines were there.
  return since - machine.last_seen_at < MAX_STOP_MS ? since : machine.last_seen_at;
}

/**
 * Told once, until a scheduled run has begun again. Of a schedule that comes again within hours nobody misses a time.
 * Schedules must be loaded.
 */
export function notifyOfMissedRun(ctx: ServerContext, triggerId: string, time: number): void {
  const trigger = triggerById(ctx.db, triggerId)!;
  const next = timesSince(settingsOf<ScheduleSettings>(trigger), trigger.anchor_at)(time);
  if (next !== null && next - time < RARE_MS) return;
  if (!updateTrigger(ctx.db, triggerId, { is_failing: TOLD })) return;
  const automation = automationById(ctx.db, trigger.automation_id)!;
  const body = 'Its computer was off or asleep at that time. “If a run was missed” on its trigger can make up for it.';
  notifyOfTrouble(ctx, automation, { title: `${automation.name} left out a run`, body, tab: 'triggers' });
}

/** The choice to skip missed times also holds where only the machine was away, or lacked the agent's tool. */
export async function leaveOutMissedRuns(ctx: ServerContext): Promise<void> {
  const { db } = ctx;
  const waiting = db.prepare<[number], AutomationRunRow>(
    `SELECT r.* FROM automation_runs r INDEXED BY live_automation_runs JOIN automation_triggers t ON t.id = r.trigger_id
     WHERE r.step IS NOT NULL AND r.status = 'queued' AND r.scheduled_for < ? AND t.settings ->> 'misfirePolicy' = 'skip'`,
  );
  const before = Date.now() - GRACE_MS;
  if (!waiting.get(before)) return;
  await loadRecurrence();
  for (const run of waiting.all(before)) {
    if (goneSince(ctx, run) === null) continue;
    const { machine_id, room_id } = automationById(db, run.automation_id)!;
    // That of a session's agent is the agent's own.
    const isThere = !room_id && machine_id && isOnline(ctx, machine_id);
    const reason = isThere ? 'can’t start the agent' : 'was away';
    endAutomationRun(ctx, run.id, { status: 'cancelled', why: `Its machine ${reason}, so the run was left out.` });
    // Of a tool that it lacks its owner has heard already.
    if (!isThere) notifyOfMissedRun(ctx, run.trigger_id!, run.scheduled_for!);
  }
}

/** What keeps a run waiting; nothing where it is about to start. Who hears of it may not know the agent's session. */
function delayOf(ctx: ServerContext, run: AutomationRunRow, automation: AutomationRow) {
  // Within the last hour it waited for its limit in any case.
  if (startsLeft(ctx.db, automation, Date.now() - HOUR_MS) <= 0) return null;
  const seat = seatFor(ctx.db, automation);
  if (seat?.status === 'running') {
    const since = latestRunOf(ctx.db, seat.room_id, seat.id)?.started_at ?? 0;
    // After an absence it goes through what has gathered, and this run has its turn soon.
    if (since > Date.now() - HOUR_MS) return null;
    const body =
      'The agent in its session has been busy for a while, or waits for somebody there. The run starts once it is free.';
    return { title: `${automation.name} waits for its agent`, body };
  }
  const machine = machineOf(ctx.db, automation);
  if (!machine || isOnline(ctx, machine.id) || goneSince(ctx, run) === null) return null;
  const body = `${machineName(ctx, machine.id)} is offline. The run starts once that is back.`;
  return { title: `${automation.name} waits for its machine`, body };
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
    if (delay) notifyOfTrouble(ctx, automation, { ...delay, tab: 'runs', subjectId: run.id });
  }
}
