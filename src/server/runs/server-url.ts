import type { ServerContext } from '../core/app';
import { machineById } from '../machines/machine';
import type { RunRow } from './run';

/** The address under which a run's tools reach this server. A hosted agent works beside it and needs no proxy. */
export const serverUrlFor = (ctx: ServerContext, run: Pick<RunRow, 'machine_id'>): string =>
  machineById(ctx.db, run.machine_id)?.hosted_agent ? ctx.listenUrl() : ctx.serverUrl();
