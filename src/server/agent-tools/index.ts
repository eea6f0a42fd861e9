import type { Feature } from '../core/app';
import { settleDrafts } from './drafts';
import { cancelCallsOf } from './mcp';
import { agentToolRoutes } from './routes';
import { agentToolMigrations } from './schema';
import { roomTools } from './tools';
import { visualTools } from './visual-tools';

export const agentTools: Feature = {
  name: 'agent-tools',
  migrations: agentToolMigrations,
  register(api, ctx) {
    settleDrafts(ctx);
    roomTools(ctx).push(visualTools(ctx));
    agentToolRoutes(api, ctx);
    ctx.events.on('run-ended', (runId) => cancelCallsOf(ctx, runId));
  },
};
