import { z } from 'zod';
import type { InstantApp, RoomInstantState } from '../../common/hosted-apps';
import type { Feature } from '../core/app';
import { conflict, notFound } from '../core/failure';
import { requireRoomRole } from '../rooms/room';
import { workspaceOf } from '../workspaces/workspace-of';

const orgParams = z.object({ orgId: z.string() });
const roomParams = orgParams.extend({ roomId: z.string() });

const NO_PROVIDER = 'This server offers no hosted tools.';

/**
 * Hosted apps are run by a service that the server has an account with. There is none yet, so nothing is offered and the
 * policy of no workspace can allow it.
 */
export const integrations: Feature = {
  name: 'integrations',
  migrations: [],
  register(api, { db }) {
    api.get('/integrations/:orgId/instant/apps', { schema: { params: orgParams } }, ({ person, params }) => {
      workspaceOf(db, person, params.orgId);
      return { apps: [] satisfies InstantApp[] };
    });
    api.get(
      '/integrations/:orgId/instant/apps/:toolkit/tools',
      { schema: { params: orgParams } },
      ({ person, params }) => {
        workspaceOf(db, person, params.orgId);
        throw notFound(NO_PROVIDER);
      },
    );

    const path = '/integrations/:orgId/rooms/:roomId/instant';
    api.get(path, { schema: { params: roomParams } }, ({ person, params }): RoomInstantState => {
      requireRoomRole(db, person, params.roomId, 'read');
      return { enabled: false, toolkits: [] };
    });
    api.put(path, { schema: { params: roomParams } }, ({ person, params }) => {
      requireRoomRole(db, person, params.roomId, 'work');
      throw conflict(NO_PROVIDER);
    });
  },
};
