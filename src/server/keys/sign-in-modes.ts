import type { Database } from '../core/database';

/** Whether a person's agents in the cloud use the person's plan at the tool's vendor, or keys. */
export function signInModes(db: Database, personId: string) {
  const rows = db
    .prepare<[string], { provider: string; mode: string }>(
      'SELECT provider, mode FROM cli_auth_modes WHERE person_id = ?',
    )
    .all(personId);
  const mode = (provider: string) => rows.find((row) => row.provider === provider)?.mode ?? 'api_key';
  return { userClaudeAuthMode: mode('anthropic'), userCodexAuthMode: mode('openai') };
}
