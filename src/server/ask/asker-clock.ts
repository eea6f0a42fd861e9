/** "Yesterday" is a day of whoever asks. A question in a room carries no time zone, so the one of their last connection counts. */
import type { ServerContext } from '../core/app';
import { perServer } from '../core/per-server';
import { isTimeZone } from '../core/time-zone';
import { type Clock, clockIn } from './time-span';

const zones = perServer(() => new Map<string, string>());

/** Older apps send none. */
export function noteTimeZone(ctx: ServerContext, personId: string, zone: unknown): void {
  if (isTimeZone(zone)) zones(ctx).set(personId, zone);
}

export const clockOf = (ctx: ServerContext, personId: string): Clock => clockIn(zones(ctx).get(personId));
