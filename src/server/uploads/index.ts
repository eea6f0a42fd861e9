import type { Feature } from '../core/app';
import { afterCommit } from '../core/transaction';
import { roomIdsIn } from '../rooms/room';
import { removeRoomFiles } from './file-store';
import { uploadRoutes } from './routes';
import { uploadMigrations } from './schema';

export const uploads: Feature = {
  name: 'uploads',
  migrations: uploadMigrations,
  register(api, ctx) {
    const { db, events } = ctx;
    uploadRoutes(api, ctx);

    events.on('workspace-ending', (orgId) => {
      const rooms = roomIdsIn(db, orgId);
      afterCommit(ctx, () => {
        for (const id of rooms) {
          removeRoomFiles(ctx, id).catch((error) => console.error('[server] files', error));
        }
      });
    });
  },
};
