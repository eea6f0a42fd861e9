import { apiJson, segment } from './request';

export interface MemoryInput {
  scope: 'room' | 'shared';
  scopeId?: string;
  kind: string;
  title: string;
  content: string;
}

export const createMemory = (orgId: string, memory: MemoryInput) =>
  apiJson<unknown>(`/brain/${segment(orgId)}/memories`, {
    method: 'POST',
    body: memory,
    fallback: 'Failed to save memory',
  });
