import { apiJson, query } from './request';

export interface OrchestrationBatchItem {
  id: string;
  issueId?: string;
  /** The issue's key in an outside tracker. */
  externalIdentifier?: string;
  title: string;
  /** "created", "spawned", "skipped" or another word. */
  outcome: string;
}

/** Issues that an agent filed in one go. */
export interface OrchestrationBatch {
  id: string;
  title: string;
  items: OrchestrationBatchItem[];
}

export const fetchOrchestrationBatches = (scope: { orgId?: string; roomId?: string }) =>
  apiJson<OrchestrationBatch[]>(`/issues/orchestration${query(scope)}`, { fallback: 'Failed to load orchestration' });
