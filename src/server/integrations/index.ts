import { toolHub } from '../agent-tools/hub';
import type { Feature } from '../core/app';
import { afterCommit } from '../core/transaction';
import { usageCounters } from '../keys/usage-counters';
import { endLostWaits } from './audit';
import { disconnect } from './connect';
import { connectionIdsIn, connectionsFor } from './connection';
import { connectionHub, endWithdrawn } from './hub';
import { deleteLeasesOf, leaseClock } from './lease';
import { integrationRoutes } from './routes';
import { integrationAdditions, integrationMigrations } from './schema';
import { closeSessions, retireSessions } from './sessions';
import { serveSignInCallback } from './sign-in';

/** Connections to outside MCP servers, and the proxy through which runs use them without seeing a credential. */
export const integrations: Feature = {
  name: 'integrations',
  migrations: integrationMigrations,
  additions: integrationAdditions,
  register(api, ctx, site) {
    const { db } = ctx;
    integrationRoutes(api, ctx);
    serveSignInCallback(site, ctx);
    Object.assign(toolHub(ctx), connectionHub(ctx));
    usageCounters(ctx).push((orgId) => ({ integrations: connectionIdsIn(db, orgId).length }));
    ctx.events.on('listening', () => leaseClock(ctx)(0));
    endLostWaits(db);

    ctx.events.on('tools-withdrawn', (orgId, connectionId) => endWithdrawn(ctx, orgId, connectionId));
    ctx.events.on('member-gone', (orgId, personId) => {
      deleteLeasesOf(ctx, orgId, personId);
      for (const row of connectionsFor(db, orgId, personId)) if (row.scope === 'personal') disconnect(ctx, row);
      endWithdrawn(ctx, orgId);
    });
    ctx.events.on('workspace-ending', (orgId) => {
      for (const id of connectionIdsIn(db, orgId)) afterCommit(ctx, () => retireSessions(ctx, id));
    });
    ctx.onClose(() => closeSessions(ctx));
  },
};
