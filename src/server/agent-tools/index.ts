import type { Feature } from '../core/app';
import { settleDrafts } from './drafts';
import { agentToolRoutes } from './routes';
import { agentToolMigrations } from './schema';

export const agentTools: Feature = {
  name: 'agent-tools',
  migrations: agentToolMigrations,
  register(api, ctx) {
    settleDrafts(ctx);
    agentToolRoutes(api, ctx);
  },
};
