import { integrationEndpoints } from '../../common/api/integrations';
import type { App, ServerContext } from '../core/app';
import { conflict, notFound } from '../core/failure';
import { serve } from '../core/serve';
import { requireRoomRole } from '../rooms/room';
import { workspaceOf } from '../workspaces/workspace-of';

const NO_PROVIDER = 'This server offers no hosted tools.';

export function integrationRoutes(api: App, { db }: ServerContext): void {
  serve(api, integrationEndpoints, {
    'GET /integrations/:orgId/instant/apps': ({ person, params }) => {
      workspaceOf(db, person, params.orgId);
      return { apps: [] };
    },
    'GET /integrations/:orgId/instant/apps/:toolkit/tools': ({ person, params }) => {
      workspaceOf(db, person, params.orgId);
      throw notFound(NO_PROVIDER);
    },
    'GET /integrations/:orgId/rooms/:roomId/instant': ({ person, params }) => {
      requireRoomRole(db, person, params.roomId, 'read');
      return { enabled: false, toolkits: [] };
    },
    'PUT /integrations/:orgId/rooms/:roomId/instant': ({ person, params }) => {
      requireRoomRole(db, person, params.roomId, 'work');
      throw conflict(NO_PROVIDER);
    },
  });
}
