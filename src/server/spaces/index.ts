import type { Feature } from '../core/app';
import { spaceRoutes } from './routes';
import { spaceMigrations } from './schema';
import { serveTyping } from './typing';

/** A room's team channels. Their posts are messages of the room's one transcript. */
export const spaces: Feature = {
  name: 'spaces',
  migrations: spaceMigrations,
  register(api, ctx) {
    spaceRoutes(api, ctx);
    serveTyping(ctx);
  },
};
