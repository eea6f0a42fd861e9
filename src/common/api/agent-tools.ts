import { z } from 'zod';
import type { ActionDraft } from '../chat';
import { answer, type Endpoints } from './endpoint';

const draft = answer<{ draft: ActionDraft }>();

/** The call's arguments as the person left them, and the attempts that they saw. After another one it isn't sent. */
export const draftToSend = z.object({ args: z.record(z.string(), z.unknown()), attempts: z.number().optional() });
export type DraftToSend = z.output<typeof draftToSend>;

export const agentToolEndpoints = {
  'POST /rooms/:id/action-drafts/:draftId/send': { body: draftToSend, answer: draft },
  'POST /rooms/:id/action-drafts/:draftId/discard': { answer: draft },
} satisfies Endpoints;
