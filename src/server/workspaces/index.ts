import type { Feature } from '../core/app';
import { clearLeftovers, removeCutOff, removeEndedWorkspaces } from './clearing';
import { keepClearing } from './old-rows';
import { workspaceRoutes } from './routes';
import { workspaceMigrations } from './schema';

export const workspaces: Feature = {
  name: 'workspaces',
  migrations: workspaceMigrations,
  register(api, ctx) {
    workspaceRoutes(api, ctx);
    try {
      removeEndedWorkspaces(ctx);
      while (removeCutOff(ctx));
    } catch (error) {
      // With a full disk, say. The server is of use without that, and tries again.
      console.error('[server] a deleted workspace', error);
    }
    ctx.events.on('listening', () => void clearLeftovers(ctx));
    keepClearing(ctx);
  },
};
