import type { ServerContext } from '../core/app';
import { isAway } from '../machines/away';
import { activeJobs, type JobRow } from './job';
import { heldUp } from './outage';
import { ownerOf, type WaitReason } from './owner';

export type Obstacle = [reason: WaitReason, text: string];

export const GROUP_FULL: Obstacle = [
  'group_full',
  'Waiting for other work to finish: as much runs at once as is allowed.',
];

/**
 * How many more jobs of this one's group may start. Finished work whose machine is away takes nobody's slot, however long
 * that lasts, nor does what is held up.
 */
export function freeSlots(
  ctx: ServerContext,
  { origin, group_id }: Pick<JobRow, 'origin' | 'group_id'>,
  active = activeJobs(ctx.db),
): number {
  const taken = active.filter(
    (job) =>
      job.origin === origin &&
      job.group_id === group_id &&
      !heldUp(ctx).has(job.id) &&
      (job.step !== 'delivering' || !isAway(ctx, job.machine_id)),
  );
  return ownerOf(ctx, { origin }).groupLimit(group_id) - taken.length;
}
