import { z } from 'zod';
import {
  type AmbientDecision,
  ASK_BOUNDS,
  type AskAuditRow,
  type AskDigest,
  type AskSettingsResponse,
  type AskThread,
  type AskThreadDetail,
  MAX_PINNED_CHARS,
  MAX_QUESTION_CHARS,
} from '../ask';
import { editedFrom } from './edited-from';
import { answer, type Endpoints } from './endpoint';

export const NO_QUESTION = 'Add a question for Ardix.';
export const QUESTION_TOO_LONG = `A question can have at most ${MAX_QUESTION_CHARS} characters.`;

/** The body of `POST /ask-nuvra/:orgId/ask`, which answers a stream of `AskStreamEvent` and so stands apart. */
export const askRequest = z.object({
  question: z.string(NO_QUESTION).trim().min(1, NO_QUESTION).max(MAX_QUESTION_CHARS, QUESTION_TOO_LONG),
  threadId: z.string().nullish(),
  source: z.enum(['room', 'issue', 'page']).optional(),
  roomId: z.string().nullish(),
  issueId: z.string().nullish(),
  /** Of whoever asks, for "yesterday" and the like. Older apps send none. */
  timeZone: z.string().max(100).optional(),
  pinned: z
    .object({
      kind: z.enum(['room', 'issue', 'selection']),
      title: z.string(),
      snippet: z.string().max(MAX_PINNED_CHARS, `The tagged text can have at most ${MAX_PINNED_CHARS} characters.`),
      href: z.string().nullish(),
    })
    .nullish(),
});
export type AskRequest = z.output<typeof askRequest>;

function within(what: string, [least, most]: readonly [number, number]) {
  const sentence = `${what} must be a whole number from ${least} to ${most}.`;
  return z.number(sentence).int(sentence).min(least, sentence).max(most, sentence);
}

const settingsPatch = z
  .object({
    enabled: z.boolean(),
    includeRooms: z.boolean(),
    includePrivateRooms: z.boolean(),
    includeIntegrations: z.boolean(),
    maxSources: within('Sources per answer', ASK_BOUNDS.maxSources),
    retentionDays: within('Audit retention', ASK_BOUNDS.retentionDays),
    dailyLimitOverride: z
      .number()
      .nullable()
      .transform((limit) => (limit !== null && limit > 0 ? limit : null))
      .pipe(within('The daily question cap', ASK_BOUNDS.dailyLimitOverride).nullable()),
  })
  .partial();
export type AskSettingsPatch = z.output<typeof settingsPatch>;

const feedback = z.object({
  rating: z.enum(['up', 'down', 'correction']),
  correction: z.string().trim().max(8000, 'A correction can have at most 8000 characters.').optional(),
});
export type AskFeedback = z.output<typeof feedback>;

export const askEndpoints = {
  'GET /ask-nuvra/:orgId/settings': { answer: answer<AskSettingsResponse>() },
  'PATCH /ask-nuvra/:orgId/settings': { body: settingsPatch.extend(editedFrom), answer: answer<AskSettingsResponse>() },
  'GET /ask-nuvra/:orgId/threads': { answer: answer<{ threads: AskThread[] }>() },
  'GET /ask-nuvra/:orgId/threads/:threadId': { answer: answer<AskThreadDetail>() },
  'DELETE /ask-nuvra/:orgId/threads/:threadId': {},
  'GET /ask-nuvra/:orgId/digest': { answer: answer<AskDigest>() },
  'GET /ask-nuvra/:orgId/audit': { answer: answer<{ rows: AskAuditRow[] }>() },
  // `memoryId` names the proposal that a correction became.
  'POST /ask-nuvra/:orgId/messages/:messageId/feedback': { body: feedback, answer: answer<{ memoryId?: string }>() },

  'GET /rooms/:roomId/spaces/ambient-decisions': {
    query: z.object({ limit: z.coerce.number<number>().int().min(1).optional() }),
    answer: answer<{ decisions: AmbientDecision[] }>(),
  },
} satisfies Endpoints;
