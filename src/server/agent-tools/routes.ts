import { agentToolEndpoints } from '../../common/api/agent-tools';
import type { App, ServerContext } from '../core/app';
import { Failure } from '../core/failure';
import { serve } from '../core/serve';
import { requireActive, requireRoomRole } from '../rooms/room';
import { callingRun, forRunsOnly } from '../runs/token';
import { discardDraft, sendDraft } from './drafts';
import { serveTools, TOOL_SERVERS } from './mcp';

export function agentToolRoutes(api: App, ctx: ServerContext): void {
  const { db } = ctx;

  serve(api, agentToolEndpoints, {
    'POST /rooms/:id/action-drafts/:draftId/send': async ({ person, params, body }) => {
      requireActive(requireRoomRole(db, person, params.id, 'engage'));
      return { draft: await sendDraft(ctx, person, params.id, params.draftId, body) };
    },
    'POST /rooms/:id/action-drafts/:draftId/discard': ({ person, params }) => {
      requireRoomRole(db, person, params.id, 'engage');
      return { draft: discardDraft(ctx, person, params.id, params.draftId) };
    },
  });

  for (const name of TOOL_SERVERS) {
    api.post(`/agent-tools/${name}`, forRunsOnly(db), async (request, reply) => {
      await serveTools(ctx, callingRun(db, request), name, request, reply);
    });
    // Tools ask whether we would speak first; a 404 would count as a failure.
    api.get(`/agent-tools/${name}`, { config: { open: true } }, () => {
      throw new Failure(405, 'This server only answers.');
    });
  }
}
