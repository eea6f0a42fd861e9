import { dmEndpoints } from '../../common/api/dms';
import type { App, ServerContext } from '../core/app';
import { serve } from '../core/serve';
import { workspaceOf } from '../workspaces/workspace-of';
import {
  conversationsOf,
  conversationWith,
  markConversationRead,
  messagesOf,
  sendDirectMessage,
} from './direct-message';

export function dmRoutes(api: App, ctx: ServerContext): void {
  const { db } = ctx;
  serve(api, dmEndpoints, {
    'GET /dms': ({ person, query }) => ({
      conversations: conversationsOf(ctx, workspaceOf(db, person, query.orgId).id, person.id),
    }),
    'GET /dms/:peerId/messages': ({ person, params, query }) =>
      messagesOf(db, conversationWith(db, person, query.orgId, params.peerId), query.before),
    'POST /dms/:peerId/messages': ({ person, params, body }) => ({
      message: sendDirectMessage(ctx, conversationWith(db, person, body.orgId, params.peerId), body.content, body.id),
    }),
    'POST /dms/:peerId/read': ({ person, params, body }) =>
      markConversationRead(ctx, conversationWith(db, person, body.orgId, params.peerId)),
  });
}
