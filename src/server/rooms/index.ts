import type { Feature } from '../core/app';
import { usageCounters } from '../keys/usage-counters';
import { watchAbsentDrivers } from './control';
import { countRoomUsage } from './count-usage';
import { registerRoomInvitePage } from './invites';
import { endWorkspaceRooms } from './lifecycle';
import { leaveWorkspaceRooms } from './membership';
import { roomRoutes } from './routes';
import { roomMigrations } from './schema';

export const rooms: Feature = {
  name: 'rooms',
  migrations: roomMigrations,
  register(api, ctx, site) {
    const { events } = ctx;
    watchAbsentDrivers(ctx);
    registerRoomInvitePage(site, ctx);
    roomRoutes(api, ctx);
    usageCounters(ctx).push((orgId) => countRoomUsage(ctx.db, orgId));

    events.on('member-gone', (orgId, personId) => leaveWorkspaceRooms(ctx, orgId, personId));
    events.on('workspace-ending', (orgId) => endWorkspaceRooms(ctx, orgId));
  },
};
