import { awayLine } from '../../common/rooms';
import type { ServerContext } from '../core/app';
import { perServer } from '../core/per-server';
import { every } from '../core/timers';
import { awaySince } from '../machines/away';
import { machineLink } from '../machines/link';
import { machineById, machineName } from '../machines/machine';
import { type LiveRun, liveRunOn, liveRuns, liveRunsOn } from './live-run';
import { latestRunOf, runById, runOrigins } from './run';
import { endLostRun } from './save-run';
import { launchRun } from './start-run';

/** How long things may take before a run counts as lost. */
export const runPatience = perServer(() => ({
  /** A machine is back and doesn't name the run any more; its last events may still be on their way. */
  missingMs: 5000,
  /** A machine stays away. A laptop may sleep over a weekend, and its agents go on when it wakes. */
  awayMs: 3 * 24 * 3600_000,
  /** Until then nobody needs to know that it is away. */
  quietMs: 10_000,
}));

const CHECK_MS = 500;

/** Launches the runs that their machines don't have yet, and ends those that were lost with theirs. */
export function watchRuns(ctx: ServerContext): void {
  const { db } = ctx;
  const link = machineLink(ctx);
  // From now on it listens.
  awaySince(ctx);

  link.events.on('ready', (machineId, activeRuns, _shells, isSameStart) => {
    const active = new Set(activeRuns.map((each) => liveRunOn(ctx, machineId, each)));
    for (const run of liveRunsOn(ctx, machineId)) {
      if (run.row.state !== 'starting') run.missingSince = active.has(run) ? null : Date.now();
      run.isSameStart = isSameStart;
      if (run.isOutOfSight) sendActivity(ctx, run, '');
      run.isOutOfSight = false;
    }
    for (const each of activeRuns) {
      if (liveRunOn(ctx, machineId, each)) continue;
      // One that has reported its end may still be sending its last diffs; any other was given up here.
      const known = each.runId ? runById(db, each.runId) : latestRunOf(db, each.roomId, each.agentId);
      if (known?.state !== 'done') link.send(machineId, 'worker:abort', each);
    }
  });
  link.events.on('quit', (machineId) => {
    // The end of a worker that this server runs is reported by whoever started it.
    if (machineById(db, machineId)?.hosted_agent) return;
    for (const run of liveRunsOn(ctx, machineId)) {
      endLostRun(ctx, run, `Nuvra on ${machineName(ctx, machineId)} was quit or paused while the agent worked.`);
    }
  });

  every(ctx, CHECK_MS, () => {
    for (const run of [...liveRuns(ctx).values()]) {
      try {
        checkRun(ctx, run);
      } catch (error) {
        // The others go on; this one is tried again.
        console.error('[server] run', error);
      }
    }
  });
}

const sendActivity = (ctx: ServerContext, { row }: LiveRun, text: string) =>
  runOrigins(ctx).get(row.origin)?.onEvent(row, { kind: 'activity', text });

/** Whether the machine has been away for so long that people need to know. */
export const isMissed = (ctx: ServerContext, machineId: string): boolean =>
  !machineLink(ctx).online(machineId) && Date.now() - awaySince(ctx)(machineId) > runPatience(ctx).quietMs;

/** What people are told meanwhile. */
export const absenceOf = (ctx: ServerContext, machineId: string): string => awayLine(machineName(ctx, machineId));

function checkRun(ctx: ServerContext, run: LiveRun): void {
  const { machine_id, state } = run.row;
  const { missingMs, awayMs } = runPatience(ctx);
  const now = Date.now();
  if (run.isLaunching) return;
  if (machineLink(ctx).online(machine_id)) {
    if (state === 'starting') launchRun(ctx, run);
    else if (run.missingSince !== null && now - run.missingSince > missingMs) {
      if (run.isSameStart && run.seq === 0) {
        // It never got there: the connection was dead already.
        run.missingSince = null;
        launchRun(ctx, run);
        return;
      }
      const name = machineName(ctx, machine_id);
      const end = run.isSameStart
        ? `The agent stopped on ${name} without saying how it ended.`
        : `Nuvra on ${name} was restarted or signed out while the agent worked.`;
      endLostRun(ctx, run, end);
    }
  } else if (!machineById(ctx.db, machine_id)) {
    endLostRun(ctx, run, 'The agent’s machine was removed while it worked.');
  } else if (now - awaySince(ctx)(machine_id) > awayMs) {
    endLostRun(ctx, run, `${machineName(ctx, machine_id)} went offline while the agent worked.`);
  } else if (!run.isOutOfSight && isMissed(ctx, machine_id)) {
    run.isOutOfSight = true;
    sendActivity(ctx, run, absenceOf(ctx, machine_id));
  }
}
