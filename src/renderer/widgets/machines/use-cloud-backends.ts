import type { AgentBackendOption } from '../../../common/workspaces';
import { fetchAgentBackends } from '../../api/github';
import { useResource } from '../../lib/resource';

/** Which agent backends a workspace has and what each offers; null until it is known. */
export function useCloudBackends(orgId: string | null | undefined): {
  options: AgentBackendOption[] | null;
  error: string;
} {
  const { data, error } = useResource(orgId ?? '', fetchAgentBackends);
  return { options: data, error };
}
