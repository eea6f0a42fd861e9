import type {
  Acceptance,
  MemoryInput,
  MemoryPatch,
  memoryEndpoints,
  PromoteTarget,
  ReceiptFilter,
} from '../../common/api/memory';
import type { AutoMemory, BrainOptions, MemoryKind, MemoryScope, MemoryStatus } from '../../common/memory';
import { readLongList } from '../lib/read-long-list';
import { saveBlob } from '../lib/save-blob';
import { client } from './client';
import { apiFetch, segment } from './request';

const call = client<typeof memoryEndpoints>();

/** Which memories a list holds. Without any scope, all that the person may read. */
export interface MemoryQuery {
  room?: string;
  issue?: string;
  swarm?: string;
  mine?: boolean;
  shared?: boolean;
  /** A repository's key or address. */
  repo?: string;
  /** With `repo`: only that repository's own scope. */
  repoScope?: boolean;
  scope?: readonly MemoryScope[];
  status?: readonly MemoryStatus[];
  kind?: readonly MemoryKind[];
  author?: string;
  q?: string;
  limit?: number;
}

const flag = (isOn?: boolean) => (isOn ? '1' : undefined);

export async function listMemories(orgId: string, filter: MemoryQuery = {}) {
  const query = {
    room: filter.room,
    issue: filter.issue,
    swarm: filter.swarm,
    mine: flag(filter.mine),
    shared: flag(filter.shared),
    repo: filter.repo,
    repoScope: flag(filter.repoScope),
    scope: filter.scope?.join(','),
    status: filter.status?.join(','),
    kind: filter.kind?.join(','),
    author: filter.author,
    q: filter.q,
    limit: filter.limit || undefined,
  };
  const fallback = 'Failed to load memories';
  // Every change in the workspace reloads all open lists. Searches are left out: each would stay in the cache.
  const revalidate = !query.q && !query.kind;
  const read = (response: Response) => readLongList(response, 'memories');
  return (await call('GET /brain/:orgId/memories', { params: { orgId }, query, fallback, revalidate, read })).memories;
}

export const getMemory = async (orgId: string, id: string) =>
  (await call('GET /brain/:orgId/memories/:id', { params: { orgId, id } })).memory;

export const createMemory = (orgId: string, body: MemoryInput) =>
  call('POST /brain/:orgId/memories', {
    once: true,
    params: { orgId },
    body,
    fallback: 'Failed to save memory',
  }).then(({ memory }) => memory);

export async function updateMemory(orgId: string, id: string, body: MemoryPatch) {
  const fallback = 'Failed to update memory';
  return (await call('PATCH /brain/:orgId/memories/:id', { params: { orgId, id }, body, fallback })).memory;
}

export async function memoryAction(
  orgId: string,
  id: string,
  action: 'accept' | 'reject' | 'archive',
  body: Acceptance = {},
) {
  // The three answer alike, and each reads of the body what it needs.
  const route = `POST /brain/:orgId/memories/:id/${action as 'accept'}` as const;
  return (await call(route, { params: { orgId, id }, body, fallback: `Failed to ${action} memory` })).memory;
}

export async function promoteMemory(orgId: string, id: string, body: PromoteTarget) {
  const fallback = 'Failed to promote memory';
  return (await call('POST /brain/:orgId/memories/:id/promote', { params: { orgId, id }, body, fallback })).memory;
}

export const similarMemories = async (orgId: string, id: string) =>
  (await call('GET /brain/:orgId/memories/:id/similar', { waits: true, params: { orgId, id } })).hits;

/** Of the runs that received this memory. */
export const memoryReceipts = async (orgId: string, id: string) =>
  (await call('GET /brain/:orgId/memories/:id/receipts', { params: { orgId, id } })).receipts;

export const fetchReceipts = async (orgId: string, query: ReceiptFilter = {}) =>
  (await call('GET /brain/:orgId/receipts', { params: { orgId }, query })).receipts;

export const fetchPinnedInPart = async (orgId: string) =>
  (await call('GET /brain/:orgId/pinned', { params: { orgId }, fallback: 'Failed to load memories' })).inPart;

export const fetchOverview = (orgId: string) =>
  call('GET /brain/:orgId/overview', { params: { orgId }, fallback: 'Failed to load knowledge overview' });

export const fetchGraph = async (orgId: string, { repo, proposed }: { repo?: string; proposed?: boolean } = {}) =>
  (await call('GET /brain/:orgId/graph', { params: { orgId }, query: { repo, proposed: flag(proposed) } })).graph;

export const fetchBrainAudit = (orgId: string) => call('GET /brain/:orgId/audit', { params: { orgId } });

export const brainAuditExportPath = (orgId: string) => `/brain/${segment(orgId)}/audit/export`;

export const fetchBrainSettings = (orgId: string) => call('GET /brain/:orgId/settings', { params: { orgId } });

export const saveBrainSettings = async (orgId: string, body: Partial<BrainOptions>) =>
  (await call('PATCH /brain/:orgId/settings', { params: { orgId }, body })).settings;

export async function setSupermemoryKey(orgId: string, apiKey: string) {
  const fallback = 'Failed to save Supermemory key';
  return (await call('PUT /brain/:orgId/key', { params: { orgId }, body: { apiKey }, fallback })).settings;
}

export const clearSupermemoryKey = async (orgId: string) =>
  (await call('DELETE /brain/:orgId/key', { params: { orgId } })).settings;

export const testSupermemory = (orgId: string) => call('POST /brain/:orgId/test', { params: { orgId } });

export const rotateServiceToken = async (orgId: string) =>
  (await call('POST /brain/:orgId/service-token', { params: { orgId } })).token;

export const migrateLegacyMemory = (orgId: string) => call('POST /brain/:orgId/migrate-legacy', { params: { orgId } });

export async function downloadBrainExport(orgId: string): Promise<void> {
  const response = await apiFetch(`/brain/${segment(orgId)}/export`, { fallback: 'Export failed', failure: 'fixed' });
  saveBlob(await response.blob(), `nuvra-brain-${orgId}.json`);
}

/** What goes from a room into the team memory by itself. */
export const fetchRoomAutoMemory = (orgId: string, roomId: string) =>
  call('GET /brain/:orgId/rooms/:roomId/auto-memory', { params: { orgId, roomId } });

export const setRoomAutoMemory = (orgId: string, roomId: string, policy: AutoMemory) =>
  call('PUT /brain/:orgId/rooms/:roomId/auto-memory', { params: { orgId, roomId }, body: { policy } });
