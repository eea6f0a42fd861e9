import { z } from 'zod';
import type { ActionDraft } from '../chat';
import { answer, type Endpoints } from './endpoint';

const draft = answer<{ draft: ActionDraft }>();

export const agentToolEndpoints = {
  // `args` are the call's arguments as the person left them.
  'POST /rooms/:id/action-drafts/:draftId/send': {
    body: z.object({ args: z.record(z.string(), z.unknown()) }),
    answer: draft,
  },
  'POST /rooms/:id/action-drafts/:draftId/discard': { answer: draft },
} satisfies Endpoints;
