import type { ServerContext } from '../core/app';
import { isAway } from '../machines/away';
import { machineName } from '../runs/start-run';
import { absenceOf, isMissed } from '../runs/watch-runs';
import { openJobsOf } from './job';

export const deliveryAbsence = (ctx: ServerContext, machineId: string): string =>
  `${machineName(ctx, machineId)} is offline. What the agent has finished there is delivered when it is back.`;

/** What a page says of an owner whose agents are at work on a machine that is away; undefined while all are there. */
export function absenceOfJobs(ctx: ServerContext, ownerId: string): string | undefined {
  const away = openJobsOf(ctx.db, ownerId).filter(
    ({ step, machine_id }) =>
      (step === 'running' || step === 'delivering') && isAway(ctx, machine_id) && isMissed(ctx, machine_id!),
  );
  const [job] = away.toSorted((a, b) => Number(b.step === 'running') - Number(a.step === 'running'));
  return job && (job.step === 'running' ? absenceOf : deliveryAbsence)(ctx, job.machine_id!);
}
