import { roomTools } from '../agent-tools/tools';
import type { Feature } from '../core/app';
import { broadcastMemory } from './broadcast';
import { learnFromPost, wakeLearning } from './learning/learn';
import { mirrorAnew, wakeMirror } from './mirror';
import { memoryRoutes } from './routes';
import { memoryMigrations } from './schema';
import { memoryTools } from './tools';

/** The team's memory: what agents are told before they work, and what they learn. */
export const memory: Feature = {
  name: 'memory',
  migrations: memoryMigrations,
  register(api, ctx) {
    const { events } = ctx;
    memoryRoutes(api, ctx);
    roomTools(ctx).push(memoryTools(ctx));

    events.on('space-post', (post) => learnFromPost(ctx, post));
    events.on('room-visibility', (orgId, roomId) => {
      mirrorAnew(ctx, orgId, `room:${roomId}`);
      broadcastMemory(ctx, orgId, `room:${roomId}`, 'memory-updated');
    });
    events.on('listening', () => {
      wakeLearning(ctx)();
      wakeMirror(ctx)();
    });
  },
};
