import type { Feature } from '../core/app';
import { usageCounters } from '../keys/usage-counters';
import { watchAbsentDrivers } from './control';
import { countRoomUsage } from './count-usage';
import { broadcastAgents } from './info';
import { registerRoomInvitePage } from './invites';
import { endWorkspaceRooms } from './lifecycle';
import { listParts } from './list-cache';
import { machineRunRoutes } from './machine-runs';
import { leaveWorkspaceRooms } from './membership';
import { showProfile } from './people';
import { roomRoutes } from './routes';
import { roomAdditions, roomMigrations } from './schema';
import { leaveMachine } from './seat';

export const rooms: Feature = {
  name: 'rooms',
  migrations: roomMigrations,
  additions: roomAdditions,
  register(api, ctx, site) {
    const { events } = ctx;
    // Its triggers are made now, outside any transaction that could take them back.
    listParts(ctx);
    watchAbsentDrivers(ctx);
    registerRoomInvitePage(site, ctx);
    roomRoutes(api, ctx);
    machineRunRoutes(api, ctx);
    usageCounters(ctx).push((orgId) => countRoomUsage(ctx.db, orgId));

    events.on('profile-changed', (personId) => showProfile(ctx, personId));
    // A guest who joins the team can be written to from then on.
    events.on('role-changed', (personId) => showProfile(ctx, personId));
    events.on('member-gone', (orgId, personId) => leaveWorkspaceRooms(ctx, orgId, personId));
    events.on('machine-removed', (machineId) => {
      for (const roomId of leaveMachine(ctx.db, machineId)) broadcastAgents(ctx, roomId);
    });
    events.on('workspace-ending', (orgId) => endWorkspaceRooms(ctx, orgId));
  },
};
