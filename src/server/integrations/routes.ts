/*
 * Connects the integration endpoints to the functions that do the work. Each handler first finds
 * the caller's workspace or role in the room, and passes on what that lookup returned, or calls it
 * for the check alone. The endpoints of managed and hosted services are answered here, with a
 * refusal or an empty result, after the same check.
 */
import { integrationEndpoints } from '../../common/api/integrations';
import type { App, Person, ServerContext } from '../core/app';
import { requireUnchanged } from '../core/edited-from';
import { conflict, notFound } from '../core/failure';
import { logExportSchema, sendLog } from '../core/log-export';
import { serve } from '../core/serve';
import { requireRoomRole } from '../rooms/room';
import { requireManager, workspaceOf } from '../workspaces/workspace-of';
import { auditLog, listAudit } from './audit';
import { catalogPage } from './catalog';
import { changeConnection, connectWithToken, disconnect, NO_MANAGED_SERVICE, testConnection } from './connect';
import { connectionIn, connectionToKeep } from './connection';
import { listConnections } from './connection-record';
import { eventSource } from './event-source';
import { bundleFor } from './grants';
import { decideLease, listLeases, requestLease, revokeLease } from './lease';
import { changePolicy, NO_HOSTED_TOOLS, policyOf } from './policy';
import { roomIntegrations, switchInRoom } from './room-switch';
import { startSignIn } from './sign-in';

/**
 * The least that the helpers below need, so that they take the calls of `serve` as well as the
 * plain request of the export route.
 */
interface InWorkspace {
  person: Person;
  params: { orgId: string };
}

export function integrationRoutes(api: App, ctx: ServerContext): void {
  const { db } = ctx;
  const joined = ({ person, params }: InWorkspace) => workspaceOf(db, person, params.orgId);
  // Builds on `joined`, so the workspace is looked up for this person before the role is asked
  // for.
  const managed = (call: InWorkspace) => requireManager(joined(call));
  // The id from the path is looked up together with the person and the workspace, so a handler
  // gets a connection, never a bare id, to test, change or remove.
  const kept = (call: InWorkspace & { params: { id: string } }) =>
    connectionToKeep(db, call.person, joined(call), call.params.id);
  function refuseManaged(call: InWorkspace): never {
    // The result isn't needed. The call stands before the conflict so that somebody outside the
    // workspace meets the refusal of the lookup first.
    joined(call);
    throw conflict(NO_MANAGED_SERVICE);
  }

  // The room routes don't read `orgId`: they go by the room, and `roomIntegrations` takes the
  // workspace from `room.org_id`. Seeing asks for the role 'read', switching for 'work'.
  serve(api, integrationEndpoints, {
    'GET /integrations/:orgId/catalog': (call) => {
      // Called for its check alone: the page depends on the query, not on the workspace.
      joined(call);
      return catalogPage(call.query);
    },
    'GET /integrations/:orgId/bundle': (call) => bundleFor(db, { orgId: joined(call).id, personId: call.person.id }),

    'GET /integrations/:orgId/connections': (call) => listConnections(ctx, joined(call).id, call.person.id),
    'POST /integrations/:orgId/connections': async (call) => ({
      connection: await connectWithToken(ctx, call.person, joined(call), call.body),
    }),
    'POST /integrations/:orgId/connections/:id/test': async (call) => ({
      connection: await testConnection(ctx, kept(call)),
    }),
    'PATCH /integrations/:orgId/connections/:id': async (call) => ({
      connection: await changeConnection(ctx, call.person, joined(call), kept(call), call.body),
    }),
    'DELETE /integrations/:orgId/connections/:id': (call) => disconnect(ctx, kept(call)),
    'GET /integrations/:orgId/connections/:id/trigger-types': (call) => ({
      types: eventSource(ctx).typesOf(connectionIn(db, joined(call).id, call.params.id)),
    }),
    'POST /integrations/:orgId/custom/oauth/start': async (call) => ({
      url: await startSignIn(ctx, call.person.id, managed(call).id, call.body),
    }),
    'GET /integrations/:orgId/composio/connect-fields': refuseManaged,
    'POST /integrations/:orgId/composio/oauth/start': refuseManaged,

    'GET /integrations/:orgId/leases': (call) => ({ leases: listLeases(ctx, call.person, joined(call)) }),
    'POST /integrations/:orgId/leases': (call) => ({ lease: requestLease(ctx, call.person, joined(call), call.body) }),
    'POST /integrations/:orgId/leases/:id/decide': (call) => ({
      lease: decideLease(ctx, call.person, joined(call).id, call.params.id, call.body.approve),
    }),
    'POST /integrations/:orgId/leases/:id/revoke': (call) => ({
      lease: revokeLease(ctx, call.person, joined(call), call.params.id),
    }),

    'GET /integrations/:orgId/policy': (call) => ({ policy: policyOf(db, joined(call).id) }),
    'PATCH /integrations/:orgId/policy': (call) => {
      const { id } = managed(call);
      // `editedFrom` must be taken out of the body, since `changePolicy` merges and stores
      // whatever it is given. It goes to the check together with the policy as it is now, before
      // anything is saved. Nothing is awaited from that read to the save, so no other request of
      // this process comes between them.
      const { editedFrom, ...changes } = call.body;
      requireUnchanged(policyOf(db, id), editedFrom);
      return { policy: changePolicy(ctx, id, changes) };
    },
    'GET /integrations/:orgId/audit': (call) => ({ audit: listAudit(db, managed(call).id, call.person.id) }),

    'GET /integrations/:orgId/rooms/:roomId/integrations': ({ person, params }) =>
      roomIntegrations(db, person.id, requireRoomRole(db, person, params.roomId, 'read')),
    'PUT /integrations/:orgId/rooms/:roomId/team-connections/:id': ({ person, params, body }) =>
      switchInRoom(ctx, person.id, requireRoomRole(db, person, params.roomId, 'work'), params.id, body.enabled),

    // Hosted apps are run by a managed service, which this server has no account with.
    'GET /integrations/:orgId/instant/apps': (call) => {
      // An empty list, not an error, so a client can show the page with nothing on it. Asking for
      // the tools of one toolkit is refused, as no toolkit is ever listed.
      joined(call);
      return { apps: [] };
    },
    'GET /integrations/:orgId/instant/apps/:toolkit/tools': (call) => {
      joined(call);
      throw notFound(NO_HOSTED_TOOLS);
    },
    'GET /integrations/:orgId/rooms/:roomId/instant': ({ person, params }) => {
      requireRoomRole(db, person, params.roomId, 'read');
      return { enabled: false, toolkits: [] };
    },
    'PUT /integrations/:orgId/rooms/:roomId/instant': ({ person, params }) => {
      // The role is checked although the answer is a refusal either way, so that whoever lacks it
      // is told that instead.
      requireRoomRole(db, person, params.roomId, 'work');
      throw conflict(NO_HOSTED_TOOLS);
    },
  });

  // Stands outside the table because `sendLog` writes to the reply itself, in the format that the
  // query names. `managed` runs while the arguments are worked out, so a refusal comes before any
  // of the log is sent.
  api.get('/integrations/:orgId/audit/export', { schema: logExportSchema }, (request, reply) =>
    sendLog(reply, request.query.format, auditLog(db, managed(request).id, request.person.id)),
  );
}
