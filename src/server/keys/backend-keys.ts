import type { AgentBackendKind } from '../../common/worker';
import type { KeyProvider } from '../../common/workspaces';
import type { ServerContext } from '../core/app';
import { keyForRun } from './provider-keys';

/** Whose models each tool speaks to. */
const PROVIDERS: Record<AgentBackendKind, KeyProvider[]> = {
  cursor: ['cursor'],
  'claude-code': ['anthropic'],
  codex: ['openai'],
  opencode: ['anthropic', 'openai'],
};

/** The providers of whose keys one is enough, with the key that an agent of this workspace would get. */
export function keysOf(ctx: ServerContext, backend: AgentBackendKind, personId: string, orgId: string) {
  return PROVIDERS[backend].map((provider) => ({ provider, key: keyForRun(ctx, personId, orgId, provider) }));
}
