import type { ServerContext } from '../core/app';
import { isAway } from '../machines/away';
import { machineName } from '../machines/machine';
import { absenceOf, isMissed } from '../runs/watch-runs';
import { activeJobs, type JobRow, openJobsOf } from './job';
import { obstacleOn, obstacleTo } from './obstacle';
import { heldUp } from './outage';

export const deliveryAbsence = (ctx: ServerContext, machineId: string): string =>
  `${machineName(ctx, machineId)} is offline. What the agent has finished there is delivered when it is back.`;

/** What keeps a job that is due from starting. */
function whyWaiting(ctx: ServerContext, job: JobRow): string | undefined {
  if (job.step !== 'waiting' || job.not_before > Date.now()) return;
  // The machine may be back in a moment.
  if (isAway(ctx, job.machine_id) && !isMissed(ctx, job.machine_id!)) return;
  const active = activeJobs(ctx.db);
  // Its turn is worth nothing to it before its machine is there.
  return (obstacleOn(ctx, job, active) ?? obstacleTo(ctx, job, active))?.[1];
}

/** What a page says of an owner whose agents wait, for a machine, GitHub or their turn; undefined while all goes on. */
export function absenceOfJobs(ctx: ServerContext, ownerId: string): string | undefined {
  const jobs = openJobsOf(ctx.db, ownerId);
  const away = jobs.filter(
    ({ step, machine_id }) =>
      (step === 'running' || step === 'delivering') && isAway(ctx, machine_id) && isMissed(ctx, machine_id!),
  );
  const job = away.find(({ step }) => step === 'running') ?? away[0];
  if (!job) return jobs.map((each) => heldUp(ctx).get(each.id) ?? whyWaiting(ctx, each)).find(Boolean);
  return (job.step === 'running' ? absenceOf : deliveryAbsence)(ctx, job.machine_id!);
}
