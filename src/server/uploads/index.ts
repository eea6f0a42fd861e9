import type { Feature, ServerContext } from '../core/app';
import { startHosted } from '../hosted/hosted';
import { machineLink } from '../machines/link';
import { artifactsPublished, publishRunsOf, unpublishedAgents } from './publish-artifacts';
import { uploadRoutes } from './routes';
import { uploadMigrations } from './schema';

/** What agents of this server had left when it stopped. One after the other, since each takes a worker of its own. */
async function wakeUnpublished(ctx: ServerContext): Promise<void> {
  for (const { agentId, machineId, isHosted } of unpublishedAgents(ctx.db)) {
    if (!isHosted || !ctx.db.open) continue;
    await startHosted(ctx, agentId, machineId).catch(() => {});
    await artifactsPublished(ctx, agentId);
  }
}

export const uploads: Feature = {
  name: 'uploads',
  migrations: uploadMigrations,
  register(api, ctx) {
    uploadRoutes(api, ctx);
    machineLink(ctx).events.on('ready', (machineId) => {
      for (const left of unpublishedAgents(ctx.db)) if (left.machineId === machineId) publishRunsOf(ctx, left.agentId);
    });
    ctx.events.on('listening', () => void wakeUnpublished(ctx));
  },
};
