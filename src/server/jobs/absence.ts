import type { ServerContext } from '../core/app';
import { isAway } from '../machines/away';
import { machineName } from '../machines/machine';
import { absenceOf, isMissed } from '../runs/watch-runs';
import { openJobsOf } from './job';
import { heldUp } from './outage';

export const deliveryAbsence = (ctx: ServerContext, machineId: string): string =>
  `${machineName(ctx, machineId)} is offline. What the agent has finished there is delivered when it is back.`;

/** What a page says of an owner whose agents' machine is away or can't reach GitHub; undefined while all goes on. */
export function absenceOfJobs(ctx: ServerContext, ownerId: string): string | undefined {
  const jobs = openJobsOf(ctx.db, ownerId);
  const away = jobs.filter(
    ({ step, machine_id }) =>
      (step === 'running' || step === 'delivering') && isAway(ctx, machine_id) && isMissed(ctx, machine_id!),
  );
  const [job] = away.toSorted((a, b) => Number(b.step === 'running') - Number(a.step === 'running'));
  if (!job) return jobs.map(({ id }) => heldUp(ctx).get(id)).find(Boolean);
  return (job.step === 'running' ? absenceOf : deliveryAbsence)(ctx, job.machine_id!);
}
