import type { AgentBackendOption } from '../../../common/workspaces';
import { fetchAgentBackends } from '../../api/github';
import { usePoll } from '../../lib/on-view';
import { useResource } from '../../lib/resource';

const RETRY_MS = 3000;

/** Which agent backends a workspace has and what each offers; null until it is known, which is tried until it is. */
export function useCloudBackends(orgId: string | null | undefined): {
  options: AgentBackendOption[] | null;
  error: string;
} {
  const { data, error, reload } = useResource(orgId ?? '', fetchAgentBackends);
  usePoll(reload, error ? RETRY_MS : 0, orgId ?? '', { later: true });
  return { options: data, error };
}
