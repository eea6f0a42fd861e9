import type { ServerContext } from '../core/app';
import { isAway } from '../machines/away';
import { machineName } from '../machines/machine';
import { absenceOf, isMissed } from '../runs/watch-runs';
import { activeJobs, type JobRow, openJobsOf } from './job';
import { obstacleOn } from './obstacle';
import { heldUp } from './outage';
import type { WaitReason } from './owner';

export const deliveryAbsence = (ctx: ServerContext, machineId: string): string =>
  `${machineName(ctx, machineId)} is offline. What the agent has finished there is delivered when it is back.`;

/** Other waits are those for a turn. */
const TOLD: WaitReason[] = ['machine_offline', 'tool_missing', 'github_away'];

/** What keeps a job that is due from starting, other than jobs before it. */
function whyWaiting(ctx: ServerContext, job: JobRow): string | undefined {
  if (job.step !== 'waiting' || job.not_before > Date.now()) return;
  const [reason, text] = obstacleOn(ctx, job, activeJobs(ctx.db)) ?? [];
  // The machine may be back in a moment.
  const isBrief = isAway(ctx, job.machine_id) && !isMissed(ctx, job.machine_id!);
  return reason && TOLD.includes(reason) && !isBrief ? text : undefined;
}

/** What a page says of an owner whose agents' machine is away or can't reach GitHub; undefined while all goes on. */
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
