import type { CliAuthMode, SignInModes } from '../../common/api/keys';
import type { AgentBackendKind } from '../../common/worker';
import type { Database } from '../core/database';
import { putRow } from '../core/insert-row';

/** Whether a person's agents in the cloud use the person's plan at the tool's vendor, or keys. */
export function signInModes(db: Database, personId: string): SignInModes {
  const rows = db
    .prepare<[string], { provider: string; mode: CliAuthMode }>(
      'SELECT provider, mode FROM cli_auth_modes WHERE person_id = ?',
    )
    .all(personId);
  const mode = (provider: string) => rows.find((row) => row.provider === provider)?.mode ?? 'api_key';
  return { userClaudeAuthMode: mode('anthropic'), userCodexAuthMode: mode('openai') };
}

/** The tools that can work on a person's plan. */
const MODES: Record<AgentBackendKind, keyof SignInModes | null> = {
  cursor: null,
  'claude-code': 'userClaudeAuthMode',
  codex: 'userCodexAuthMode',
  opencode: null,
};

/** Whether the person has chosen their plan for this tool. */
export function choosesPlan(db: Database, personId: string, backend: AgentBackendKind): boolean {
  const mode = MODES[backend];
  return mode !== null && signInModes(db, personId)[mode] === 'subscription';
}

export function setSignInMode(db: Database, personId: string, provider: string, mode: CliAuthMode): void {
  putRow(db, 'cli_auth_modes', { person_id: personId, provider, mode });
}
