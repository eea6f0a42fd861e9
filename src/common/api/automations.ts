import { z } from 'zod';
import { AGENT_BACKENDS } from '../agent-tools';
import {
  AUTOMATION_MODES,
  type AutomationAttachment,
  type AutomationDelivery,
  type AutomationEvent,
  type AutomationListItem,
  type AutomationPolicy,
  type AutomationRunDetail,
  type AutomationSnapshot,
  type EventNotificationRule,
  MAX_AUTOMATION_ACTIONS,
  MAX_AUTOMATION_NAME_LENGTH,
  MAX_AUTOMATION_POLICY,
  MAX_AUTOMATION_PROMPT_LENGTH,
  MAX_AUTOMATION_TRIGGERS,
  MISFIRE_POLICIES,
  NOTICE_CHANNELS,
  NOTICE_RECIPIENTS,
  type NotificationTemplate,
  type RunDraft,
  type RunTargetRoom,
} from '../automations';
import { nameText } from '../name-text';
import { draftToSend } from './agent-tools';
import { editedFrom } from './edited-from';
import { answer, type Endpoints } from './endpoint';
import { fileText } from './file-text';
import { toolArgument } from './tool-argument';
import { inWorkspace } from './workspace-query';

const jsonObject = z.record(z.string(), z.unknown());

const conditions = z
  .array(
    z.object({
      path: z.string().trim().min(1, 'A filter needs the path of a field.').max(300),
      equals: z.unknown().optional(),
      contains: z.unknown().optional(),
      exists: z.boolean().optional(),
    }),
  )
  .max(50, 'A filter may have 50 conditions at most.');

/** A change names only what changes; what a kind needs is asked of the result. */
const triggerPatch = z
  .object({
    kind: z.enum(['manual', 'schedule', 'composio_event'], 'That kind of trigger is unknown.'),
    enabled: z.boolean(),
    rrule: z.string().trim().max(1000, 'That schedule rule is too long.'),
    timezone: z.string().trim().max(100, 'That time zone is unknown.'),
    misfirePolicy: z.enum(MISFIRE_POLICIES, 'Choose what happens to missed times.'),
    connectionId: z.string(),
    triggerSlug: z.string().trim().max(200),
    triggerConfig: jsonObject,
    concurrencyKey: z.string().trim().max(500, 'A concurrency key may have 500 characters at most.'),
    eventFilter: z.object({ all: conditions.optional(), any: conditions.optional() }),
  })
  .partial();
const triggerChange = triggerPatch.extend(editedFrom);
export type TriggerPatch = z.output<typeof triggerChange>;

export const triggerInput = triggerPatch.required({ kind: true });
export type TriggerInput = z.output<typeof triggerInput>;

const template = z.string().max(8000, 'The text of a notice may have 8,000 characters at most.').default('');

const action = z.discriminatedUnion(
  'type',
  [
    z.object({
      type: z.literal('notify'),
      recipients: z.enum(NOTICE_RECIPIENTS, 'Choose who gets the notice.'),
      memberIds: z.array(z.string()).default([]),
      channels: z
        .array(z.enum(NOTICE_CHANNELS))
        .min(1, 'Choose where the notice goes: into the app, to Slack, or both.'),
      title: template,
      body: template,
      href: template,
    }),
    z.object({
      type: z.literal('space_post'),
      roomId: z.string().min(1, 'Choose the room to post in.'),
      spaceId: z
        .string()
        .nullish()
        .transform((id) => id || undefined),
      message: template,
    }),
  ],
  'That kind of action is unknown.',
);

/** A number beyond its bounds counts as the bound. */
const limit = (name: keyof AutomationPolicy) =>
  z
    .number('A limit must be a number.')
    .transform((value) => Math.min(MAX_AUTOMATION_POLICY[name], Math.max(1, Math.round(value))));

const settings = z.object({
  name: nameText.max(MAX_AUTOMATION_NAME_LENGTH, 'A name may have 120 characters at most.'),
  prompt: z
    .string()
    .trim()
    .min(1, 'Write what the automation should do.')
    .max(MAX_AUTOMATION_PROMPT_LENGTH, 'The instructions may have 50,000 characters at most.'),
  mode: z.enum(AUTOMATION_MODES, 'That mode is unknown.'),
  backend: z.enum(AGENT_BACKENDS, 'That agent tool is unknown.'),
  modelId: toolArgument,
  /** Null is the cloud. */
  machineId: z.string().nullable(),
  /** Both name the agent of a room that takes the runs; null gives each run a fresh agent. */
  roomId: z.string().nullable(),
  roomAgentId: z.string().nullable(),
  notificationOnly: z.boolean(),
  toolScopes: z.array(z.string().trim().max(200)),
  policy: z
    .object({
      maxRunsPerDay: limit('maxRunsPerDay'),
      approvalTtlHours: limit('approvalTtlHours'),
      maxRunMinutes: limit('maxRunMinutes'),
    })
    .partial(),
  actions: z.array(action).max(MAX_AUTOMATION_ACTIONS, 'An automation may have 20 actions at most.'),
  /** Of whoever saves it. Absent from older apps. */
  timezone: z.string().trim().max(100),
});

export const automationInput = settings
  .partial()
  .required({ prompt: true, mode: true, backend: true })
  .extend({
    ...inWorkspace.shape,
    triggers: z.array(triggerInput).max(MAX_AUTOMATION_TRIGGERS, 'An automation may have 20 triggers at most.'),
  });
export type AutomationInput = z.input<typeof automationInput>;
export type ParsedAutomationInput = z.output<typeof automationInput>;

const automationPatch = settings.extend({ enabled: z.boolean() }).partial().extend(editedFrom);
export type AutomationPatch = z.input<typeof automationPatch>;
export type ParsedAutomationPatch = z.output<typeof automationPatch>;

const nothing = z.object({});
const snapshot = answer<AutomationSnapshot>();
const draft = answer<{ draft: RunDraft }>();

/** The files are plain GETs: /automations/uploads/:id and /automations/runs/:runId/artifacts/:artifactId. */
export const automationEndpoints = {
  // The list, a snapshot and a run have an ETag: polls can ask with `revalidate`.
  'GET /automations': { query: inWorkspace, answer: answer<{ automations: AutomationListItem[] }>() },
  'POST /automations': { body: automationInput, answer: snapshot },
  'GET /automations/run-targets': { query: inWorkspace, answer: answer<{ rooms: RunTargetRoom[] }>() },
  'GET /automations/event-notifications': { query: inWorkspace, answer: answer<{ rules: EventNotificationRule[] }>() },
  'POST /automations/event-notifications/suggest-template': {
    body: z.object({ samplePayload: z.unknown().optional(), intent: z.string().optional() }),
    answer: answer<NotificationTemplate>(),
  },
  'POST /automations/uploads': {
    body: z.object({ name: z.string(), mime: z.string().default(''), data: fileText }),
    answer: answer<{ attachment: AutomationAttachment }>(),
  },
  'GET /automations/:id': { answer: snapshot },
  'PATCH /automations/:id': { body: automationPatch, answer: snapshot },
  'DELETE /automations/:id': {},
  // To the revision that was on screen.
  'POST /automations/:id/skills/:skillId/update': { body: z.object({ revision: z.number() }), answer: snapshot },
  // The person answers for all that others decided, as it was on screen, with the newest texts of its skills.
  'POST /automations/:id/take-over': {
    body: z.object({
      updatedAt: z.number(),
      skills: z.array(z.object({ id: z.string(), revision: z.number() })).max(1000),
    }),
    answer: snapshot,
  },
  'POST /automations/:id/run': { body: nothing, answer: snapshot },
  'POST /automations/:id/triggers': { body: triggerInput, answer: snapshot },
  'PATCH /automations/:id/triggers/:triggerId': { body: triggerChange, answer: snapshot },
  'DELETE /automations/:id/triggers/:triggerId': { answer: snapshot },
  // All that it still has. A snapshot holds the newest.
  'GET /automations/:id/activity': { answer: answer<{ events: AutomationEvent[] }>() },
  // Newest first.
  'GET /automations/:id/deliveries': { answer: answer<{ deliveries: AutomationDelivery[] }>() },
  'POST /automations/deliveries/:deliveryId/retry': { body: nothing },
  'GET /automations/runs/:runId': { answer: answer<AutomationRunDetail>() },
  'POST /automations/runs/:runId/cancel': { body: nothing, answer: snapshot },
  'POST /automations/runs/:runId/drafts/:draftId/send': { body: draftToSend, answer: draft },
  'POST /automations/runs/:runId/drafts/:draftId/discard': { body: nothing, answer: draft },
  'POST /automations/approvals/:approvalId/decision': {
    body: z.object({ decision: z.enum(['approve', 'deny']) }),
    answer: snapshot,
  },
} satisfies Endpoints;
