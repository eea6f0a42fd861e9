import {
  AGENT_TOOLS,
  type AgentBackendKind,
  CLAUDE_SIGN_INS,
  type KeyProvider,
  ONLY_GIVEN_KEYS,
} from '../../common/agent-tools';
import type { ServerContext } from '../core/app';
import type { Database } from '../core/database';
import { conflict } from '../core/failure';
import { keysOf } from '../keys/backend-keys';
import { PROVIDER_LABELS } from '../keys/provider-keys';
import { machineById } from '../machines/machine';

/** How the tools are given each provider's key. */
const VARIABLES: Record<KeyProvider, string[]> = {
  cursor: ['CURSOR_API_KEY'],
  anthropic: ['ANTHROPIC_API_KEY'],
  openai: ['OPENAI_API_KEY', 'CODEX_API_KEY'],
};
/** Other ways of the machine to be signed in, which would go before a key. */
const OTHER_SIGN_INS: Partial<Record<KeyProvider, string[]>> = { anthropic: CLAUDE_SIGN_INS };

/**
 * What keeps a tool that goes on without a key from the sign-ins and keys that somebody has on the machine for it. Blank
 * ones are taken away.
 */
const NO_SIGN_IN: Record<AgentBackendKind, Record<string, string>> = {
  cursor: {},
  'claude-code': {},
  codex: { [ONLY_GIVEN_KEYS]: '1' },
  opencode: {
    // Stands in for the file in which it stores its sign-ins.
    OPENCODE_AUTH_CONTENT: '{}',
    ...Object.fromEntries(
      ['OPENCODE', 'OPENROUTER', 'GEMINI', 'GOOGLE', 'GOOGLE_GENERATIVE_AI', 'GROQ', 'XAI', 'MISTRAL', 'DEEPSEEK'].map(
        (vendor) => [`${vendor}_API_KEY`, ''],
      ),
    ),
  },
};

/** Whether the machine is a team's whose runs get keys of their workspace, and nothing that is signed in there. */
export function usesTeamKeys(db: Database, machineId: string | null): boolean {
  const machine = machineId ? machineById(db, machineId) : undefined;
  return Boolean(machine?.org_id) && machine!.key_policy === 'team_keys';
}

interface KeyRequest {
  backend: AgentBackendKind;
  /** Whose keys go before the workspace's; empty for nobody's. */
  personId: string;
  orgId: string;
  /** Whatever the machine itself has is taken away. */
  onlyTeamKeys: boolean;
}

export function missingKey(backend: AgentBackendKind): string {
  const vendors = AGENT_TOOLS[backend].keys.map((provider) => PROVIDER_LABELS[provider]).join(' or ');
  return `This workspace has no ${vendors} key. An admin can add one in Settings → API keys.`;
}

/** The variables by which a run's tool gets its keys. Refuses with a sentence where only a missing one would serve. */
export function keyEnv(ctx: ServerContext, { backend, personId, orgId, onlyTeamKeys }: KeyRequest) {
  const keys = keysOf(ctx, backend, personId, orgId);
  const { hasFreeModels } = AGENT_TOOLS[backend];
  if (onlyTeamKeys && !hasFreeModels && !keys.some(({ key }) => key)) {
    throw conflict(missingKey(backend), 'needs_key');
  }
  const env: Record<string, string> = onlyTeamKeys ? { ...NO_SIGN_IN[backend] } : {};
  for (const { provider, key } of keys) {
    if (!key && !onlyTeamKeys) continue;
    for (const name of VARIABLES[provider]) env[name] = key ?? '';
    for (const name of OTHER_SIGN_INS[provider] ?? []) env[name] = '';
  }
  return env;
}
