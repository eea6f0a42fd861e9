import type { Feature } from '../core/app';
import { afterCommit } from '../core/transaction';
import { forgetAllowedTools } from './allowed-tools';
import { releaseFreed, resumeApprovals } from './approvals';
import { approvalRoutes } from './routes';
import { noteUngatedRuns } from './run-approvals';
import { approvalAdditions, approvalMigrations } from './schema';

/**
 * What agents may only do once a person allows it. An agent's tool asks before each edit and command (`gate-client.ts` of
 * the worker) at the route in `routes.ts`; `gate.ts` judges the call, and `approvals.ts` shows it to the room and waits.
 */
export const approvals: Feature = {
  name: 'approvals',
  migrations: approvalMigrations,
  additions: approvalAdditions,
  register(api, ctx) {
    resumeApprovals(ctx);
    ctx.events.on('approvals-changed', (roomId, hadNone) => {
      // Whoever chooses that all is approved first means also what somebody had allowed before.
      forgetAllowedTools(ctx.db, roomId);
      if (hadNone) noteUngatedRuns(ctx, roomId);
      afterCommit(ctx, () => releaseFreed(ctx, roomId));
    });
    approvalRoutes(api, ctx);
  },
};
