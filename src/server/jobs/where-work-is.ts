import type { ServerContext } from '../core/app';
import { machineById, machineName } from '../machines/machine';
import { type PlaceRow, whereIn } from './place-row';

/** As in "It is still on desk, in …", of finished work that nobody fetches any more. */
export function whereWorkIs(ctx: ServerContext, place: PlaceRow): string {
  const isThere = machineById(ctx.db, place.machine_id) !== undefined;
  return `on ${isThere ? machineName(ctx, place.machine_id) : 'its machine, which was removed'}, ${whereIn(place)}`;
}
