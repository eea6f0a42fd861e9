import type { KeyProvider } from '../../common/agent-tools';
import type { AgentBackendKind } from '../../common/worker';
import type { ServerContext } from '../core/app';
import type { Database } from '../core/database';
import { keysOf } from '../keys/backend-keys';
import { machineById } from '../machines/machine';

/** How the tools are given each provider's key. */
const VARIABLES: Record<KeyProvider, string[]> = {
  cursor: ['CURSOR_API_KEY'],
  anthropic: ['ANTHROPIC_API_KEY'],
  openai: ['OPENAI_API_KEY', 'CODEX_API_KEY'],
};
/** Other ways of the machine to be signed in, which would go before a key. */
const OTHER_SIGN_INS: Partial<Record<KeyProvider, string[]>> = {
  anthropic: ['ANTHROPIC_AUTH_TOKEN', 'CLAUDE_CODE_OAUTH_TOKEN'],
};

/** Whether the machine is one of a team that pays for everyone. */
export function usesTeamKeys(db: Database, machineId: string | null, orgId: string): boolean {
  const machine = machineId ? machineById(db, machineId) : undefined;
  return machine?.org_id === orgId && machine.key_policy === 'team_keys';
}

interface KeyRequest {
  backend: AgentBackendKind;
  /** Whose keys go before the workspace's; empty for nobody's. */
  personId: string;
  orgId: string;
  /** A key that the team lacks is sent blank, which takes the machine's own away. */
  onlyTeamKeys: boolean;
}

/** The variables by which a run's tool gets its keys. */
export function keyEnv(ctx: ServerContext, { backend, personId, orgId, onlyTeamKeys }: KeyRequest) {
  const env: Record<string, string> = {};
  for (const { provider, key } of keysOf(ctx, backend, personId, orgId)) {
    if (!key && !onlyTeamKeys) continue;
    for (const name of VARIABLES[provider]) env[name] = key ?? '';
    for (const name of OTHER_SIGN_INS[provider] ?? []) env[name] = '';
  }
  return env;
}
