import type { Feature } from '../core/app';
import { clearKeysOf } from './provider-keys';
import { keyRoutes } from './routes';
import { keyAdditions, keyMigrations } from './schema';

export const keys: Feature = {
  name: 'keys',
  migrations: keyMigrations,
  additions: keyAdditions,
  register(api, ctx) {
    keyRoutes(api, ctx);
    ctx.events.on('workspace-ending', (orgId) => clearKeysOf(ctx.db, orgId));
  },
};
