import { issueEndpoints } from '../../common/api/issues';
import type { Issue } from '../../common/issues';
import type { App, Person, ServerContext } from '../core/app';
import { requireUnchanged } from '../core/edited-from';
import { newId } from '../core/secrets';
import { serve } from '../core/serve';
import { absenceOfJobs } from '../jobs/absence';
import { jobQueue } from '../jobs/queue';
import { readStoredFile, sendFile } from '../uploads/file-store';
import { requireManager, workspaceOf } from '../workspaces/workspace-of';
import { cancelIssue, changeIssue, deleteIssue, queueIssue, retryIssue, runIssueNow } from './actions';
import { batchesFor } from './batch';
import { createIssue } from './create';
import { importTickets, searchLinear } from './import-linear';
import { type IssueRow, issueFor, issueRecord } from './issue';
import { FILE_KINDS, fileOf } from './issue-file';
import { issueList } from './issue-list';
import { noticeOutsideReview } from './outside-review';
import { postReview } from './post-review';
import { mergeIssue, readBundle } from './pull-request';
import { saveLook } from './review';
import { pickupSettings, savePickupSettings } from './settings';

export function issueRoutes(api: App, ctx: ServerContext): void {
  const { db } = ctx;

  const recordOf = (id: string): Issue => {
    const absence = absenceOfJobs(ctx, id);
    return { ...issueRecord(db, id), ...(absence && { absence }) };
  };

  /** The answer shows an issue as running that could start at once. */
  function answer(id: string) {
    jobQueue(ctx).look();
    return recordOf(id);
  }

  function act(person: Person, id: string, action: (ctx: ServerContext, person: Person, issue: IssueRow) => void) {
    action(ctx, person, issueFor(db, person, id));
    return answer(id);
  }

  async function start(person: Person, id: string, action: Parameters<typeof act>[2]) {
    await noticeOutsideReview(ctx, issueFor(db, person, id));
    return act(person, id, action);
  }

  serve(api, issueEndpoints, {
    'GET /issues': ({ person, query }) => issueList(ctx, workspaceOf(db, person, query.orgId).id),
    'POST /issues': async ({ person, body }) => answer(await createIssue(ctx, person, body)),
    'GET /issues/:id': ({ person, params }) => recordOf(issueFor(db, person, params.id).id),
    'PATCH /issues/:id': ({ person, params, body }) =>
      act(person, params.id, (ctx, person, issue) => {
        requireUnchanged(issueRecord(db, issue.id), body.editedFrom);
        changeIssue(ctx, person, issue, body);
      }),
    'DELETE /issues/:id': ({ person, params }) => deleteIssue(ctx, person, issueFor(db, person, params.id)),
    'POST /issues/:id/queue': ({ person, params }) => start(person, params.id, queueIssue),
    'POST /issues/:id/run-now': ({ person, params }) => start(person, params.id, runIssueNow),
    'POST /issues/:id/cancel': ({ person, params }) => act(person, params.id, cancelIssue),
    'POST /issues/:id/retry': ({ person, params, body }) =>
      start(person, params.id, (...call) => retryIssue(...call, body.pickupDelayMs)),

    'GET /issues/settings': ({ person, query }) => pickupSettings(db, workspaceOf(db, person, query.orgId).id),
    'PUT /issues/settings': ({ person, body: { orgId, editedFrom, ...settings } }) => {
      const { id } = requireManager(workspaceOf(db, person, orgId));
      requireUnchanged(pickupSettings(db, id), editedFrom);
      return savePickupSettings(ctx, person, id, settings);
    },

    'GET /issues/linear/search': async ({ person, query }) => ({
      issues: await searchLinear(ctx, person, workspaceOf(db, person, query.orgId).id, query.q ?? ''),
    }),
    'POST /issues/import/linear': ({ person, body }) => {
      const batch = {
        id: newId('imp_'),
        org_id: workspaceOf(db, person, body.orgId).id,
        room_id: null,
        title: body.title,
      };
      const picked = body.issues.map(({ identifier, id }) => identifier ?? id ?? '');
      return importTickets(ctx, person, batch, { ...body, identifiers: [...body.identifiers, ...picked] });
    },
    'GET /issues/orchestration': ({ person, query }) => batchesFor(db, person, query),

    'GET /issues/:id/pull': ({ person, params, query }) =>
      readBundle(ctx, person, issueFor(db, person, params.id), {
        fresh: query.fresh !== undefined,
        since: query.since,
      }),
    'PUT /issues/:id/pull/look': ({ person, params, body }) =>
      void saveLook(db, issueFor(db, person, params.id).id, person, body.headSha),
    'POST /issues/:id/pull/review': async ({ person, params, body }) => ({
      postedAs: await postReview(ctx, person, issueFor(db, person, params.id), body),
    }),
    'POST /issues/:id/pull/merge': ({ person, params, body }) =>
      mergeIssue(ctx, person, issueFor(db, person, params.id), body),
  });

  for (const kind of FILE_KINDS) {
    api.get<{ Params: { id: string; fileId: string } }>(
      `/issues/:id/${kind}/:fileId`,
      async ({ person, params }, reply) => {
        const file = fileOf(db, issueFor(db, person, params.id).id, kind, params.fileId);
        return sendFile(reply, file, await readStoredFile(ctx, file.issue_id, file.id));
      },
    );
  }
}
