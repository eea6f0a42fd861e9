import { automationEndpoints } from '../../common/api/automations';
import { isOpenDraft, isSendableDraft } from '../../common/automations';
import { discardDraft, sendDraft } from '../agent-tools/drafts';
import type { App, Person, ServerContext } from '../core/app';
import { requireUnchanged } from '../core/edited-from';
import { conflict, notFound } from '../core/failure';
import { serve } from '../core/serve';
import { taggedJson } from '../core/tagged-json';
import { transaction } from '../core/transaction';
import { settleNotices } from '../notices/notify';
import { readStoredFile, sendFile } from '../uploads/file-store';
import { AUTOMATION_UPLOADS } from '../uploads/run-attachment';
import { workspaceOf } from '../workspaces/workspace-of';
import { approvalById } from './approval';
import { artifactsOfRun } from './artifacts';
import { runsLeft, startsLeft, whyNoneLeft } from './daily-limit';
import { decide } from './decisions';
import { type DraftHead, draftRecords, draftsOfRuns } from './drafts';
import { deliveriesOf, deliveryById, tryDelivery } from './outbox';
import { loadRecurrence } from './recurrence';
import { deleteAutomation } from './remove';
import { managedAutomation, requireSeesRun, visibleAutomation } from './rights';
import { automationRunById } from './run';
import { runDetail } from './run-detail';
import { changeAutomation, createAutomation, takeOver, updateSkill } from './save';
import { addTrigger, changeTrigger, removeTrigger, requireEvents } from './save-trigger';
import { eventsOf, listAutomations, listRules, runTargets, snapshotOf } from './snapshot';
import { suggestTemplate } from './suggest-template';
import { endAutomationRun, queueRun } from './transitions';
import { triggerById } from './trigger';
import { addUpload, readableUpload } from './uploads';

export function automationRoutes(api: App, ctx: ServerContext): void {
  const { db } = ctx;
  const snapshot = (person: Person, id: string) => snapshotOf(ctx, person, visibleAutomation(db, person, id));

  function runFor(person: Person, runId: string | undefined, require = visibleAutomation) {
    const run = runId ? automationRunById(db, runId) : undefined;
    require(db, person, run?.automation_id);
    return run!;
  }

  /** Makes a change for one of its managers, and answers how the automation stands after it. */
  async function change(person: Person, id: string, work: (automation: ReturnType<typeof managedAutomation>) => void) {
    await loadRecurrence();
    work(managedAutomation(db, person, id));
    return snapshot(person, id);
  }

  /** A draft that somebody has dealt with already is answered as it is. */
  async function dealWithDraft(person: Person, runId: string, draftId: string, deal: (draft: DraftHead) => unknown) {
    requireSeesRun(db, person, runFor(person, runId, managedAutomation));
    const draft = draftsOfRuns(db, [runId]).find(({ id }) => id === draftId);
    if (!draft) throw notFound('That draft doesn’t exist any more.');
    if (isOpenDraft(draft)) await deal(draft);
    if (!draftsOfRuns(db, [runId]).some(isSendableDraft)) settleNotices(ctx, runId);
    return { draft: draftRecords(db, [draft])[0]! };
  }

  serve(api, automationEndpoints, {
    'GET /automations': ({ person, query }) =>
      taggedJson({ automations: listAutomations(db, person, workspaceOf(db, person, query.orgId).id) }),
    'POST /automations': async ({ person, body }) => {
      const { id } = workspaceOf(db, person, body.orgId);
      for (const trigger of body.triggers) await requireEvents(ctx, person, id, trigger);
      return snapshotOf(ctx, person, createAutomation(ctx, person, body));
    },
    'GET /automations/run-targets': ({ person, query }) => ({
      rooms: runTargets(db, person, workspaceOf(db, person, query.orgId).id),
    }),
    'GET /automations/event-notifications': ({ person, query }) => ({
      rules: listRules(db, person, workspaceOf(db, person, query.orgId).id),
    }),
    'POST /automations/event-notifications/suggest-template': ({ person, body, untilClosed }) =>
      suggestTemplate(ctx, person, body, untilClosed()),
    'POST /automations/uploads': async ({ person, body }) => ({ attachment: await addUpload(ctx, person.id, body) }),

    'GET /automations/:id': ({ person, params }) => taggedJson(snapshot(person, params.id)),
    'PATCH /automations/:id': ({ person, params, body }) =>
      change(person, params.id, (automation) => {
        const { editedFrom, ...patch } = body;
        requireUnchanged(snapshot(person, params.id).automation, editedFrom);
        changeAutomation(ctx, person, automation, patch);
      }),
    'DELETE /automations/:id': ({ person, params }) => deleteAutomation(ctx, managedAutomation(db, person, params.id)),
    'POST /automations/:id/skills/:skillId/update': ({ person, params, body }) =>
      change(person, params.id, (automation) =>
        updateSkill(ctx, person, automation, { id: params.skillId, revision: body.revision }),
      ),
    'POST /automations/:id/take-over': ({ person, params, body }) =>
      change(person, params.id, (automation) => takeOver(ctx, person, automation, body)),
    'POST /automations/:id/run': ({ person, params }) => {
      const automation = managedAutomation(db, person, params.id);
      if (!automation.enabled) throw conflict('This automation is paused. Resume it to run it.');
      if (Math.min(startsLeft(db, automation), runsLeft(db, automation)) <= 0)
        throw conflict(whyNoneLeft(db, automation));
      transaction(ctx, () => queueRun(ctx, automation, { source: 'manual', message: `${person.name} started a run.` }));
      return snapshot(person, params.id);
    },

    'POST /automations/:id/triggers': async ({ person, params, body }) => {
      await requireEvents(ctx, person, managedAutomation(db, person, params.id).org_id, body);
      return change(person, params.id, (automation) => addTrigger(ctx, person, automation, body));
    },
    'PATCH /automations/:id/triggers/:triggerId': async ({ person, params, body }) => {
      const { id, org_id } = managedAutomation(db, person, params.id);
      const trigger = triggerById(db, params.triggerId);
      if (trigger?.automation_id === id) await requireEvents(ctx, person, org_id, body, trigger);
      return change(person, params.id, (automation) => changeTrigger(ctx, person, automation, params.triggerId, body));
    },
    'DELETE /automations/:id/triggers/:triggerId': ({ person, params }) =>
      change(person, params.id, (automation) => removeTrigger(ctx, person, automation, params.triggerId)),

    'GET /automations/:id/activity': ({ person, params }) => ({
      events: eventsOf(db, person, visibleAutomation(db, person, params.id)),
    }),
    'GET /automations/:id/deliveries': ({ person, params }) => ({
      deliveries: deliveriesOf(db, visibleAutomation(db, person, params.id).id),
    }),
    'POST /automations/deliveries/:deliveryId/retry': ({ person, params }) => {
      managedAutomation(db, person, deliveryById(db, params.deliveryId)?.automation_id);
      return tryDelivery(ctx, params.deliveryId);
    },

    'GET /automations/runs/:runId': ({ person, params }) => runDetail(ctx, person, runFor(person, params.runId)),
    'POST /automations/runs/:runId/cancel': ({ person, params }) => {
      const run = runFor(person, params.runId, managedAutomation);
      const why = `${person.name} cancelled the run.`;
      endAutomationRun(ctx, run.id, { status: 'cancelled', why, isDecision: true });
      return snapshot(person, run.automation_id);
    },
    'POST /automations/runs/:runId/drafts/:draftId/send': ({ person, params, body }) =>
      dealWithDraft(person, params.runId, params.draftId, ({ transcript_id, id }) =>
        sendDraft(ctx, person, transcript_id, id, body),
      ),
    'POST /automations/runs/:runId/drafts/:draftId/discard': ({ person, params }) =>
      dealWithDraft(person, params.runId, params.draftId, ({ transcript_id, id }) =>
        discardDraft(ctx, person, transcript_id, id),
      ),
    'POST /automations/approvals/:approvalId/decision': ({ person, params, body }) => {
      const approval = approvalById(db, params.approvalId);
      const run = runFor(person, approval?.run_id, managedAutomation);
      requireSeesRun(db, person, run);
      decide(ctx, person, approval!, body.decision === 'approve');
      return snapshot(person, run.automation_id);
    },
  });

  api.get<{ Params: { id: string } }>('/automations/uploads/:id', async ({ person, params }, reply) => {
    const upload = readableUpload(db, person.id, params.id);
    return sendFile(reply, upload, await readStoredFile(ctx, AUTOMATION_UPLOADS, upload.id));
  });
  api.get<{ Params: { runId: string; artifactId: string } }>(
    '/automations/runs/:runId/artifacts/:artifactId',
    async ({ person, params }, reply) => {
      const run = runFor(person, params.runId);
      const artifact = artifactsOfRun(db, run.id).find(({ id }) => id === params.artifactId);
      if (!artifact) throw notFound('That file is gone.');
      return sendFile(reply, artifact, await readStoredFile(ctx, run.automation_id, artifact.id));
    },
  );
}
