import type { AgentBackendOption } from '../../../common/workspaces';
import { fetchAgentBackends } from '../../api/github';
import { useLatest } from '../../lib/resource';

/** Which agent backends a workspace has and what each offers; null until it is known. */
export function useCloudBackends(orgId: string | null | undefined): {
  options: AgentBackendOption[] | null;
  error: string;
} {
  const { data, error } = useLatest(orgId ?? '', fetchAgentBackends);
  return { options: data, error };
}
