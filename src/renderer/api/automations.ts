import type {
  AutomationInput,
  AutomationPatch,
  automationEndpoints,
  TriggerInput,
  TriggerPatch,
} from '../../common/api/automations';
import type { AutomationSnapshot } from '../../common/automations';
import type { ActionDraft } from '../../common/chat';
import { readAsDataUrl } from '../lib/read-file';
import { localTimeZone } from '../lib/time-zone';
import { client } from './client';
import { workspaceQuery } from './request';
import { untilBack } from './until-back';

const call = client<typeof automationEndpoints>();

export async function fetchAutomations(orgId?: string | null) {
  const request = { query: workspaceQuery(orgId), revalidate: true, fallback: 'Failed to load automations' };
  return (await call('GET /automations', request)).automations;
}

export async function fetchEventNotificationRules(orgId?: string | null) {
  const request = { query: workspaceQuery(orgId), fallback: 'Failed to load event notifications' };
  return (await call('GET /automations/event-notifications', request)).rules;
}

export const fetchAutomationRunTargets = async (orgId?: string | null) =>
  (await call('GET /automations/run-targets', { query: { orgId }, fallback: 'Failed to load rooms' })).rooms;

export const createAutomation = (input: AutomationInput) =>
  call('POST /automations', {
    once: true,
    body: { ...input, orgId: input.orgId ?? undefined, timezone: localTimeZone() },
    fallback: 'Failed to create automation',
  });

export const fetchAutomation = (id: string) =>
  call('GET /automations/:id', { params: { id }, revalidate: true, fallback: 'Failed to load automation' });

export const updateAutomation = (id: string, body: AutomationPatch) =>
  call('PATCH /automations/:id', {
    params: { id },
    body: { ...body, timezone: localTimeZone() },
    fallback: 'Failed to save automation',
  });

export const deleteAutomation = (id: string) =>
  call('DELETE /automations/:id', { params: { id }, fallback: 'Failed to delete automation' });

export const updateAutomationSkill = (id: string, skillId: string, revision: number) =>
  call('POST /automations/:id/skills/:skillId/update', {
    params: { id, skillId },
    body: { revision },
    fallback: 'Failed to update skill',
  });

export const takeOverAutomation = ({ automation: { id, updatedAt }, skills = [] }: AutomationSnapshot) =>
  call('POST /automations/:id/take-over', {
    params: { id },
    body: { updatedAt, skills: skills.map((skill) => ({ id: skill.id, revision: skill.latestRevision })) },
    fallback: 'Failed to take it over',
  });

export async function uploadAutomationFile(file: File) {
  const body = { name: file.name, mime: file.type, data: await readAsDataUrl(file) };
  const upload = (requestId: string) =>
    call('POST /automations/uploads', { requestId, body, fallback: 'Failed to upload file' });
  return (await untilBack(upload)).attachment;
}

/** `lastRunId` is the newest that the person sees. */
export const runAutomation = (id: string, lastRunId: string | undefined) =>
  call('POST /automations/:id/run', {
    once: { after: lastRunId },
    params: { id },
    body: {},
    fallback: 'Failed to start run',
  });

export const cancelAutomationRun = (runId: string) =>
  call('POST /automations/runs/:runId/cancel', { params: { runId }, body: {}, fallback: 'Failed to cancel run' });

export const fetchAutomationRun = (runId: string) =>
  call('GET /automations/runs/:runId', { params: { runId }, revalidate: true, fallback: 'Failed to load run' });

export async function sendRunDraft(runId: string, draftId: string, args: ActionDraft['args'], attempts = 0) {
  const request = { params: { runId, draftId }, body: { args, attempts }, fallback: 'Failed to send' };
  return (await call('POST /automations/runs/:runId/drafts/:draftId/send', request)).draft;
}

export async function discardRunDraft(runId: string, draftId: string) {
  const request = { params: { runId, draftId }, body: {}, fallback: 'Failed to discard' };
  return (await call('POST /automations/runs/:runId/drafts/:draftId/discard', request)).draft;
}

export const addAutomationTrigger = (id: string, body: TriggerInput) =>
  call('POST /automations/:id/triggers', { once: true, params: { id }, body, fallback: 'Failed to add trigger' });

export const updateAutomationTrigger = (id: string, triggerId: string, body: TriggerPatch) =>
  call('PATCH /automations/:id/triggers/:triggerId', {
    params: { id, triggerId },
    body,
    fallback: 'Failed to update trigger',
  });

export const deleteAutomationTrigger = (id: string, triggerId: string) =>
  call('DELETE /automations/:id/triggers/:triggerId', {
    params: { id, triggerId },
    fallback: 'Failed to delete trigger',
  });

export const decideAutomationApproval = (approvalId: string, decision: 'approve' | 'deny') =>
  call('POST /automations/approvals/:approvalId/decision', {
    params: { approvalId },
    body: { decision },
    fallback: `Failed to ${decision}`,
  });

export async function fetchAutomationActivity(id: string) {
  const request = { params: { id }, fallback: 'Failed to load activity' };
  return (await call('GET /automations/:id/activity', request)).events;
}

export async function fetchAutomationDeliveries(id: string) {
  const request = { params: { id }, fallback: 'Failed to load delivery log' };
  return (await call('GET /automations/:id/deliveries', request)).deliveries;
}

export const retryAutomationDelivery = (deliveryId: string) =>
  call('POST /automations/deliveries/:deliveryId/retry', {
    params: { deliveryId },
    body: {},
    fallback: 'Failed to retry delivery',
  });

export const suggestNotificationTemplate = (body: { samplePayload: unknown; intent?: string }) =>
  call('POST /automations/event-notifications/suggest-template', { body, fallback: 'Failed to generate a template' });
