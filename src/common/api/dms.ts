import { z } from 'zod';
import { DM_TOO_LONG, type DmConversation, type DmPage, MAX_DM_CHARS } from '../dms';
import { isSentId } from '../message-id';
import type { DirectMessage } from '../room-events';
import { answer, type Endpoints } from './endpoint';

const inWorkspace = z.object({ orgId: z.string().optional() });

export const dmEndpoints = {
  'GET /dms': { query: inWorkspace, answer: answer<{ conversations: DmConversation[] }>() },
  'GET /dms/:peerId/messages': {
    query: inWorkspace.extend({ before: z.coerce.number<number>().optional() }),
    answer: answer<DmPage>(),
  },
  'POST /dms/:peerId/messages': {
    body: inWorkspace.extend({
      id: z.string().refine(isSentId).optional(),
      content: z.string().max(MAX_DM_CHARS, DM_TOO_LONG).regex(/\S/, 'Write something first.'),
    }),
    answer: answer<{ message: DirectMessage }>(),
  },
  'POST /dms/:peerId/read': { body: inWorkspace },
} satisfies Endpoints;
