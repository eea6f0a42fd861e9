import type {
  IssueInput,
  IssuePatch,
  issueEndpoints,
  LinearImportInput,
  MergeInput,
  PullRequestReviewInput,
} from '../../common/api/issues';
import type { EditedFrom } from '../../common/fingerprint';
import type { IssuePickupSettings } from '../../common/issues';
import { client, quiet } from './client';
import { workspaceQuery } from './request';

const call = client<typeof issueEndpoints>();

interface InWorkspace {
  orgId?: string;
}

/** A list that hasn't changed is the same array as before. */
export const fetchIssues = (query: InWorkspace = {}) =>
  call('GET /issues', { query, revalidate: true, fallback: 'Failed to fetch issues' });

export const fetchIssue = (id: string) => call('GET /issues/:id', { params: { id }, fallback: 'Issue not found' });

export const createIssue = (body: IssueInput) =>
  call('POST /issues', { once: true, body, fallback: 'Failed to create issue' });

export const updateIssue = (id: string, body: IssuePatch) =>
  call('PATCH /issues/:id', { params: { id }, body, fallback: 'Failed to update issue' });

export const deleteIssue = (id: string) =>
  call('DELETE /issues/:id', { params: { id }, fallback: 'Failed to delete issue' });

export const queueIssue = (id: string) =>
  call('POST /issues/:id/queue', { params: { id }, body: {}, fallback: 'Failed to queue issue' });

export const runIssueNow = (id: string) =>
  call('POST /issues/:id/run-now', { params: { id }, fallback: 'Failed to start issue' });

export const cancelIssue = (id: string) =>
  call('POST /issues/:id/cancel', { params: { id }, fallback: 'Failed to cancel issue' });

export const retryIssue = (id: string, body: { pickupDelayMs?: number } = {}) =>
  call('POST /issues/:id/retry', { params: { id }, body, fallback: 'Failed to retry issue' });

export const fetchIssueSettings = (options?: InWorkspace) =>
  call('GET /issues/settings', { query: workspaceQuery(options?.orgId), fallback: 'Failed to load issue settings' });

export const updateIssueSettings = (body: IssuePickupSettings & InWorkspace & { editedFrom?: EditedFrom }) =>
  call('PUT /issues/settings', { body, fallback: 'Failed to save issue settings' });

export const searchLinearIssues = async (query: InWorkspace & { q?: string } = {}) =>
  (await call('GET /issues/linear/search', { waits: true, query, fallback: 'Failed to search Linear' })).issues ?? [];

export const importLinearIssues = (body: LinearImportInput) =>
  call('POST /issues/import/linear', { once: true, body, fallback: 'Failed to import Linear issues' });

export const fetchOrchestrationBatches = (query: InWorkspace & { roomId?: string }) =>
  call('GET /issues/orchestration', { query, fallback: 'Failed to load orchestration' });

/** `fresh`: also what GitHub told the server a moment ago is asked for again. */
export const fetchIssuePullRequest = (id: string, { fresh = false, since }: { fresh?: boolean; since?: string } = {}) =>
  call('GET /issues/:id/pull', {
    waits: true,
    params: { id },
    query: { since, ...(fresh && { fresh: '1' }) },
    fallback: 'Failed to load pull request',
  });

export const noteLook = (id: string, headSha: string) =>
  call('PUT /issues/:id/pull/look', { params: { id }, body: { headSha }, ...quiet('Failed to note what was read') });

export const submitIssuePullRequestReview = (id: string, body: PullRequestReviewInput) =>
  call('POST /issues/:id/pull/review', { once: true, params: { id }, body, fallback: 'Failed to submit review' });

export const mergeIssuePullRequest = (id: string, body: MergeInput) =>
  call('POST /issues/:id/pull/merge', { params: { id }, body, fallback: 'Failed to merge pull request' });
