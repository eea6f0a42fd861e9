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

/** What goes from a room into the team memory by itself. */
export const fetchRoomAutoMemory = (orgId: string, roomId: string) =>
  apiJson<{ spaceCapture: boolean }>(`/brain/${segment(orgId)}/rooms/${segment(roomId)}/auto-memory`, {
    fallback: 'Request failed',
  });
