import { memoryEndpoints } from '../../common/api/memory';
import type { App, Person, ServerContext } from '../core/app';
import { requireUnchanged } from '../core/edited-from';
import { Failure, notFound, sentenceFor } from '../core/failure';
import { eachAsJson, logExportSchema, sendLog, sendPieces } from '../core/log-export';
import { serve } from '../core/serve';
import { requireRoomRole } from '../rooms/room';
import { isManager, requireManager, workspaceOf } from '../workspaces/workspace-of';
import { addAudit, auditPage } from './audit';
import { changeKey, changeOptions, changeRoomPolicy, tryKey } from './configure';
import {
  acceptProposal,
  archiveMemory,
  type Curator,
  createMemory,
  editMemory,
  memoryFor,
  promoteMemory,
  rejectProposal,
} from './curate';
import { exportMemory } from './export';
import { similarTo } from './find';
import { graphOf } from './graph';
import { addDocument } from './learning/add-document';
import { listMemories } from './list';
import { type MemoryRow, memoryRecord } from './memory';
import { pollMirror } from './mirror';
import { overviewOf } from './overview';
import { readAsAllowed, readerOf, requireReader } from './reader';
import { pinnedInPart } from './recall';
import { listReceipts } from './receipt';
import {
  hasServiceToken,
  isServiceToken,
  isWebhookSecret,
  roomPolicy,
  rotateServiceToken,
  settingsOf,
  supermemoryKey,
  webhookUrl,
} from './settings';

type Call<Params = unknown> = { person: Person; params: { orgId: string } & Params };

export function memoryRoutes(api: App, ctx: ServerContext): void {
  const { db } = ctx;
  /** A room's guests too. */
  const reader = ({ person, params }: Call): Curator => ({
    ...requireReader(db, person, params.orgId),
    name: person.name,
  });
  const member = ({ person, params }: Call) => readerOf(db, workspaceOf(db, person, params.orgId).id, person.id);
  const manager = ({ person, params }: Call) =>
    readerOf(db, requireManager(workspaceOf(db, person, params.orgId)).id, person.id);

  const answerWith = ({ id }: MemoryRow) => ({ memory: memoryRecord(db, id) });
  /** Answers the memory as it is after that. */
  function actOn(call: Call<{ id: string }>, act: (curator: Curator, row: MemoryRow) => unknown) {
    const curator = reader(call);
    const row = memoryFor(db, curator, call.params.id, { orRemains: true });
    act(curator, row);
    return answerWith(row);
  }

  function roomOf(call: Call<{ roomId: string }>, action: 'read' | 'engage') {
    const { orgId } = reader(call);
    const { room } = requireRoomRole(db, call.person, call.params.roomId, action);
    if (room.org_id !== orgId) throw notFound('That session isn’t in this workspace.');
    return room;
  }

  serve(api, memoryEndpoints, {
    'GET /brain/:orgId/memories': (call) => readAsAllowed(db, reader(call), (by) => listMemories(db, by, call.query)),
    'POST /brain/:orgId/memories': (call) => answerWith(createMemory(ctx, reader(call), call.body)),
    'GET /brain/:orgId/memories/:id': (call) => answerWith(memoryFor(db, reader(call), call.params.id)),
    'PATCH /brain/:orgId/memories/:id': (call) =>
      actOn(call, (by, row) => {
        const { editedFrom, ...patch } = call.body;
        requireUnchanged(memoryRecord(db, row.id), editedFrom);
        editMemory(ctx, by, row, patch);
      }),
    'POST /brain/:orgId/memories/:id/accept': (call) =>
      actOn(call, (by, row) => acceptProposal(ctx, by, row, call.body)),
    'POST /brain/:orgId/memories/:id/reject': (call) =>
      actOn(call, (by, row) => rejectProposal(ctx, by, row, call.body)),
    'POST /brain/:orgId/memories/:id/archive': (call) => actOn(call, (by, row) => archiveMemory(ctx, by, row)),
    'POST /brain/:orgId/memories/:id/promote': (call) => {
      const by = reader(call);
      return answerWith(promoteMemory(ctx, by, memoryFor(db, by, call.params.id, { orRemains: true }), call.body));
    },
    'GET /brain/:orgId/memories/:id/similar': async (call) => {
      const by = reader(call);
      return { hits: await readAsAllowed(db, by, (now) => similarTo(ctx, now, memoryFor(db, now, call.params.id))) };
    },
    'GET /brain/:orgId/memories/:id/receipts': (call) => {
      const by = reader(call);
      return { receipts: listReceipts(db, by, { memoryId: memoryFor(db, by, call.params.id).id }) };
    },
    'GET /brain/:orgId/receipts': (call) => ({ receipts: listReceipts(db, reader(call), call.query) }),

    'GET /brain/:orgId/rooms/:roomId/auto-memory': (call) => roomPolicy(db, roomOf(call, 'read')),
    'PUT /brain/:orgId/rooms/:roomId/auto-memory': (call) => {
      changeRoomPolicy(ctx, roomOf(call, 'engage'), call.person, call.body.policy);
      return call.body;
    },

    'GET /brain/:orgId/pinned': (call) => ({ inPart: pinnedInPart(db, reader(call)) }),
    'GET /brain/:orgId/overview': (call) => overviewOf(ctx, member(call)),
    'GET /brain/:orgId/graph': async (call) => ({
      graph: await readAsAllowed(db, member(call), (by) => graphOf(ctx, by, call.query)),
    }),
    'GET /brain/:orgId/audit': (call) => ({ audit: auditPage(db, manager(call)) }),

    'GET /brain/:orgId/settings': (call) => {
      const { orgId, role } = member(call);
      return {
        settings: settingsOf(ctx, orgId),
        webhookUrl: isManager({ role }) ? webhookUrl(ctx, orgId) : undefined,
        serviceTokenConfigured: hasServiceToken(db, orgId),
      };
    },
    'PATCH /brain/:orgId/settings': (call) => {
      const { orgId } = manager(call);
      changeOptions(ctx, orgId, call.person, call.body);
      return { settings: settingsOf(ctx, orgId) };
    },
    'POST /brain/:orgId/test': (call) => {
      const { orgId } = member(call);
      const key = supermemoryKey(ctx, orgId);
      if (!key) return { ok: true };
      return tryKey(ctx, orgId, key).then(
        () => ({ ok: true }),
        (error) => ({ ok: false, error: sentenceFor(error) }),
      );
    },
    'PUT /brain/:orgId/key': async (call) => {
      await tryKey(ctx, manager(call).orgId, call.body.apiKey);
      // They may have lost the right meanwhile.
      const { orgId } = manager(call);
      changeKey(ctx, orgId, call.person, call.body.apiKey);
      return { settings: settingsOf(ctx, orgId) };
    },
    'DELETE /brain/:orgId/key': (call) => {
      const { orgId } = manager(call);
      changeKey(ctx, orgId, call.person, null);
      return { settings: settingsOf(ctx, orgId) };
    },
    'POST /brain/:orgId/service-token': (call) => {
      const { orgId } = manager(call);
      addAudit(db, orgId, call.person, 'settings.update', { target: 'service token' });
      return { token: rotateServiceToken(db, orgId) };
    },
    // This server never kept a room's memory in another way.
    'POST /brain/:orgId/migrate-legacy': (call) => {
      addAudit(db, manager(call).orgId, call.person, 'migration.legacy');
      return { memories: 0, rooms: 0 };
    },

    'POST /brain/public/:orgId/documents': ({ params: { orgId }, headers, body }) => {
      if (!isServiceToken(db, orgId, headers['x-plove-service-token'])) {
        throw new Failure(401, 'That isn’t this workspace’s service token.');
      }
      return answerWith(addDocument(ctx, orgId, body));
    },
  });

  api.get('/brain/:orgId/export', { schema: { params: logExportSchema.params } }, (request, reply) => {
    const by = manager(request);
    addAudit(db, by.orgId, request.person, 'export');
    return sendPieces(reply, `nuvra-brain-${by.orgId}`, 'json', exportMemory(db, by));
  });

  api.get('/brain/:orgId/audit/export', { schema: logExportSchema }, (request, reply) => {
    const by = manager(request);
    return sendLog(reply, request.query.format, {
      name: 'memory-audit',
      columns: ['id', 'createdAt', 'action', 'actorName', 'actorUserId', 'target'],
      pageAfter: (id) => eachAsJson(auditPage(db, by, id)),
    });
  });

  // The form of its events isn't published, so it is answered before a body would be parsed.
  api.post<{ Params: { orgId: string; secret: string } }>('/brain/public/:orgId/webhook/:secret', {
    config: { open: true },
    async onRequest({ params: { orgId, secret } }, reply) {
      if (!isWebhookSecret(ctx, orgId, secret)) throw notFound('There is nothing at that address.');
      pollMirror(ctx, orgId);
      return reply.status(204).send();
    },
    handler: () => {},
  });
}
