import type { Feature } from '../core/app';
import { expireApprovals } from './approvals';
import { approvalRoutes } from './routes';
import { noteUngatedRuns } from './run-approvals';
import { approvalMigrations } from './schema';

export const approvals: Feature = {
  name: 'approvals',
  migrations: approvalMigrations,
  register(api, ctx) {
    // Their calls were refused when this server went away.
    expireApprovals(ctx);
    ctx.events.on('approvals-enabled', (roomId) => noteUngatedRuns(ctx, roomId));
    approvalRoutes(api, ctx);
  },
};
