import { createContext, use } from 'react';
import { fullToolName } from '../../../../common/integrations';
import { fetchConnections } from '../../../api/integrations';
import { useResource } from '../../../lib/resource';

const FRESH_MS = 60_000;

/** The id of the workspace that the calls were made in. */
export const CallsWorkspace = createContext<string | null>(null);

/** One request serves all the rows of a transcript. */
const cache = new Map<string, { at: number; labels: Promise<Map<string, string>> }>();

/** The name of each tool's server, by the tool's full name. */
function labelsIn(orgId: string): Promise<Map<string, string>> {
  const cached = cache.get(orgId);
  if (cached && Date.now() - cached.at < FRESH_MS) return cached.labels;
  const labels = fetchConnections(orgId).then(
    ({ org }) =>
      new Map(
        org.flatMap(({ provider, label, tools }) => tools.map(({ name }) => [fullToolName(provider, name), label])),
      ),
  );
  cache.set(orgId, { at: Date.now(), labels });
  return labels;
}

/** All custom servers share one provider, so only the workspace's connections tell which one a call reached. */
export function CustomServerName({ tool, fallback }: { tool: string; fallback: string }) {
  return useResource(use(CallsWorkspace), labelsIn).data?.get(tool) ?? fallback;
}
