import { roomTools } from '../agent-tools/tools';
import type { Feature } from '../core/app';
import { oldRows } from '../workspaces/old-rows';
import { broadcastMemory } from './broadcast';
import { followGit } from './learning/gone-by-git';
import { learnFromPost, wakeLearning } from './learning/learn';
import { mirrorAnew, wakeMirror } from './mirror';
import { memoryRoutes } from './routes';
import { memoryAdditions, memoryMigrations } from './schema';
import { memoryTools } from './tools';
import { followPushes } from './work-place';

/** The team's memory: what agents are told before they work, and what they learn. */
export const memory: Feature = {
  name: 'memory',
  migrations: memoryMigrations,
  additions: memoryAdditions,
  register(api, ctx) {
    const { events } = ctx;
    memoryRoutes(api, ctx);
    roomTools(ctx).push(memoryTools(ctx));
    oldRows(ctx).push({
      table: 'memory_receipts',
      at: 'created_at',
      // Receipts off the record alone say that an agent’s answer was.
      changes: ['DELETE FROM memory_receipts WHERE seq > @from AND seq <= @upto AND is_off_record = 0'],
    });

    events.on('git-read', (seat, folder, snapshot, { machineId, askedAt }) => {
      followGit(ctx, seat, folder, snapshot);
      followPushes(ctx.db, { machine_id: machineId, folder }, snapshot, askedAt).catch((error) => {
        if (ctx.isOpen()) console.error('[server] pushes', error);
      });
    });
    events.on('space-post', (post) => learnFromPost(ctx, post));
    events.on('room-visibility', (orgId, roomId) => {
      mirrorAnew(ctx, orgId, `room:${roomId}`);
      // Also to those who can't read it any more: their screens show it still.
      broadcastMemory(ctx, orgId, 'everyone', 'memory-updated');
    });
    events.on('room-lost', (orgId, personId) => broadcastMemory(ctx, orgId, `user:${personId}`, 'memory-updated'));
    events.on('listening', () => {
      wakeLearning(ctx)();
      wakeMirror(ctx)();
    });
  },
};
