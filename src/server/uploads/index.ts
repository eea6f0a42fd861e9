import type { Feature } from '../core/app';
import { uploadRoutes } from './routes';
import { uploadMigrations } from './schema';

export const uploads: Feature = {
  name: 'uploads',
  migrations: uploadMigrations,
  register(api, ctx) {
    uploadRoutes(api, ctx);
  },
};
