import type { Feature } from '../core/app';
import { expireApprovals } from './approvals';
import { approvalRoutes } from './routes';
import { approvalMigrations } from './schema';

export const approvals: Feature = {
  name: 'approvals',
  migrations: approvalMigrations,
  register(api, ctx) {
    // Their calls were refused when this server went away.
    expireApprovals(ctx);
    approvalRoutes(api, ctx);
  },
};
