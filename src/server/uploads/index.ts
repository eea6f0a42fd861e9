import type { Feature } from '../core/app';
import { roomIdsIn } from '../rooms/room';
import { clearFilesLater } from '../workspaces/clearing';
import { uploadRoutes } from './routes';
import { uploadMigrations } from './schema';

export const uploads: Feature = {
  name: 'uploads',
  migrations: uploadMigrations,
  register(api, ctx) {
    const { db, events } = ctx;
    uploadRoutes(api, ctx);

    events.on('workspace-ending', (orgId) => clearFilesLater(db, roomIdsIn(db, orgId)));
  },
};
