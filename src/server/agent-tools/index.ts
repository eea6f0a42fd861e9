import { z } from 'zod';
import type { Feature } from '../core/app';
import { Failure } from '../core/failure';
import { requireActive, requireRoomRole } from '../rooms/room';
import { callingRun, forRunsOnly } from '../runs/token';
import { discardDraft, sendDraft, settleDrafts } from './drafts';
import { serveTools, type ToolServerName } from './mcp';
import { agentToolMigrations } from './schema';

const draftParams = z.object({ id: z.string(), draftId: z.string() });

export const agentTools: Feature = {
  name: 'agent-tools',
  migrations: agentToolMigrations,
  register(api, ctx) {
    const { db } = ctx;
    settleDrafts(ctx);

    for (const name of ['plove_room', 'plove_hub'] satisfies ToolServerName[]) {
      api.post(`/agent-tools/${name}`, forRunsOnly(db), async (request, reply) => {
        await serveTools(ctx, callingRun(db, request), name, request, reply);
      });
      // Tools ask whether we would speak first; a 404 would count as a failure.
      api.get(`/agent-tools/${name}`, { config: { open: true } }, () => {
        throw new Failure(405, 'This server only answers.');
      });
    }

    api.post(
      '/rooms/:id/action-drafts/:draftId/send',
      { schema: { params: draftParams, body: z.object({ args: z.record(z.string(), z.unknown()) }) } },
      async ({ person, params, body }) => {
        requireActive(requireRoomRole(db, person, params.id, 'engage'));
        return { draft: await sendDraft(ctx, person, params.id, params.draftId, body.args) };
      },
    );
    api.post('/rooms/:id/action-drafts/:draftId/discard', { schema: { params: draftParams } }, ({ person, params }) => {
      requireRoomRole(db, person, params.id, 'engage');
      return { draft: discardDraft(ctx, person, params.id, params.draftId) };
    });
  },
};
