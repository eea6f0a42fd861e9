import { AGENT_TOOLS, type AgentBackendKind } from '../../common/agent-tools';
import type { ServerContext } from '../core/app';
import { keyForRun } from './provider-keys';

/** The providers of whose keys one is enough, with the key that an agent of this workspace would get. */
export function keysOf(ctx: ServerContext, backend: AgentBackendKind, personId: string, orgId: string) {
  return AGENT_TOOLS[backend].keys.map((provider) => ({ provider, key: keyForRun(ctx, personId, orgId, provider) }));
}
