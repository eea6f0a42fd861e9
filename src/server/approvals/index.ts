import type { Feature } from '../core/app';
import { resumeApprovals } from './approvals';
import { approvalRoutes } from './routes';
import { noteUngatedRuns } from './run-approvals';
import { approvalMigrations } from './schema';

export const approvals: Feature = {
  name: 'approvals',
  migrations: approvalMigrations,
  register(api, ctx) {
    resumeApprovals(ctx);
    ctx.events.on('approvals-enabled', (roomId) => noteUngatedRuns(ctx, roomId));
    approvalRoutes(api, ctx);
  },
};
