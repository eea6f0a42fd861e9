import { EventEmitter } from 'node:events';
import type { ServerContext } from '../core/app';
import { perServer } from '../core/per-server';
import { afterCommit } from '../core/transaction';

/** How the steps of a job reach the queue that calls them. */
export const queueSignal = perServer(() =>
  // Each delivery whose machine is away listens.
  new EventEmitter<{ wake: [] }>().setMaxListeners(0),
);

/** Has the queue looked at, once what is being written is stored. */
export const wakeJobs = (ctx: ServerContext) => afterCommit(ctx, () => queueSignal(ctx).emit('wake'));

/** How long jobs bear with what is out of reach. */
export const jobPatience = perServer(() => ({
  /** A machine refused the run for want of a slot that this server took for free. */
  refusedMs: 5000,
  /** What breaks off again and again, though GitHub is there, is tried for this long, first after `retryMs`. */
  deliveryMs: 10 * 60_000,
  retryMs: 1000,
  /** What a folder that is to go still holds is tried to be pushed as often as this. */
  removalMs: 10 * 60_000,
}));
