import { fetchBrainSettings } from '../../api/memories';
import { useResource } from '../../lib/resource';

/** Whether the workspace's memories lie with Supermemory, by a key of its own. Without one the server keeps them. */
export const useMemoryService = (orgId: string | null | undefined): boolean =>
  useResource(orgId || null, fetchBrainSettings).data?.settings.keySource === 'org';
