import type { Checkout } from '../agent-workspace/push-checkout';
import type { ServerContext } from '../core/app';
import { conflict } from '../core/failure';
import { startHosted } from '../hosted/hosted';
import { machineById } from '../machines/machine';
import type { JobRow } from './job';
import type { PlaceRow } from './place-row';

/** A step that takes its time. The job may be cancelled, or the server stopped, at each of its waits. */
export interface Step {
  job: JobRow;
  /** Waits for the work, then throws if the job isn't in this step any more. */
  wait<T>(work: Promise<T>): Promise<T>;
}

/** The place's machine, with its worker started where that is this server's business. */
export async function reachMachine(ctx: ServerContext, { wait }: Step, place: PlaceRow): Promise<Checkout['machine']> {
  const machine = machineById(ctx.db, place.machine_id);
  if (!machine) throw conflict('The agent’s machine was removed. Choose another place to run.');
  if (place.is_hosted) await wait(startHosted(ctx, place.id, machine.id));
  return machine;
}
