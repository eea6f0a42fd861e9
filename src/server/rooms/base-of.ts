import type { ServerContext } from '../core/app';
import { startOf } from '../github/check-base';
import { workspaceRepository } from '../github/repository';
import type { SeatRow } from './seat';

/** The branch into which the agent's work is to go. Fails with a sentence where GitHub can't be asked. */
export const baseOf = (ctx: ServerContext, orgId: string, seat: SeatRow, repoUrl = seat.repo_url ?? '') =>
  startOf(workspaceRepository(ctx, orgId, repoUrl), seat.starting_ref ?? '');
