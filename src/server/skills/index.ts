/*
 * Hooks skills into the server: registering first brings the stored data up to date and drops
 * expired previews, then adds the agents' tools and the HTTP routes.
 */
import { roomTools } from '../agent-tools/tools';
import type { Feature } from '../core/app';
import { skillTools } from './agent-skills';
import { updateBuiltIn } from './built-in';
import { dropExpiredPreviews } from './import/preview';
import { skillRoutes } from './routes';
import { skillMigrations } from './schema';

export const skills: Feature = {
  name: 'skills',
  migrations: skillMigrations,
  register(api, ctx) {
    const { db } = ctx;
    updateBuiltIn(db);
    dropExpiredPreviews(db);
    roomTools(ctx).push(skillTools(ctx));
    skillRoutes(api, ctx);
  },
};
