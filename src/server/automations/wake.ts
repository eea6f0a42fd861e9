import { EventEmitter } from 'node:events';
import { setImmediate as nextTurn } from 'node:timers/promises';
import type { ServerContext } from '../core/app';
import { perServer } from '../core/per-server';
import { afterCommit } from '../core/transaction';

/** How everything that stores work reaches the clock that does it. */
export const clockSignal = perServer(() => new EventEmitter<{ wake: [] }>());

/** Has what is due looked at, once what is being written is stored. */
export const wakeClock = (ctx: ServerContext) => afterCommit(ctx, () => clockSignal(ctx).emit('wake'));

/** Questions to outside services, deliveries and approved calls that are under way, by their record's id. */
export const errands = perServer(() => new Map<string, Promise<void>>());

export function reportFault(ctx: ServerContext, error: unknown): void {
  // A server that has stopped leaves the rest to the next one.
  if (ctx.isOpen()) console.error('[server] automations', error);
}

/** Does slow work beside the clock. For an id that is under way it answers that work instead. */
export function runErrand(ctx: ServerContext, id: string, work: () => Promise<void>): Promise<void> {
  const underWay = errands(ctx);
  const errand =
    underWay.get(id) ??
    work()
      .catch((error) => reportFault(ctx, error))
      .finally(() => {
        underWay.delete(id);
        clockSignal(ctx).emit('wake');
      });
  underWay.set(id, errand);
  return errand;
}

const SLICE_MS = 8;

/** To be awaited between the steps of long work: it lets the loop turn whenever that has had its share. */
export function pacer(): () => Promise<void> {
  let since = performance.now();
  return async () => {
    if (performance.now() - since < SLICE_MS) return;
    await nextTurn();
    since = performance.now();
  };
}
