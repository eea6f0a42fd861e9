import type { KeyProvider } from '../../common/agent-tools';
import type { ProviderKey } from '../../common/workspaces';
import type { ServerContext } from '../core/app';
import type { Database } from '../core/database';
import { badInput } from '../core/failure';
import { putRow } from '../core/insert-row';
import { keyHint } from '../core/secrets';
import { isManager, type Workspace } from '../workspaces/workspace-of';

/** What is shown of a stored key. */
export interface KeyState {
  configured: boolean;
  hint: string | null;
}

export const PROVIDER_LABELS: Record<KeyProvider, string> = {
  cursor: 'Cursor',
  anthropic: 'Anthropic',
  openai: 'OpenAI',
};
const PROVIDERS = Object.keys(PROVIDER_LABELS) as KeyProvider[];

/** Whose keys a workspace uses: its own, or in the personal one the person's. */
export const keyOwner = (workspace: Workspace, person: { id: string }) =>
  workspace.isPersonal ? person.id : workspace.id;

export function keyState(db: Database, ownerId: string, provider: KeyProvider): KeyState {
  const row = db
    .prepare<string[], { hint: string }>('SELECT hint FROM provider_keys WHERE owner_id = ? AND provider = ?')
    .get(ownerId, provider);
  return { configured: row !== undefined, hint: row?.hint ?? null };
}

/** A key as it was pasted, without the white space and line breaks that come along. */
export function readKey(text: string, what = 'API key'): string {
  const key = text.trim();
  if (!/^[\x21-\x7e]{1,1000}$/.test(key))
    throw badInput(`That doesn’t look like ${/^[AEIOU]/.test(what) ? 'an' : 'a'} ${what}.`);
  return key;
}

export function storeKey(
  { db, secrets }: ServerContext,
  ownerId: string,
  provider: KeyProvider,
  apiKey: string,
): KeyState {
  const key = readKey(apiKey);
  putRow(db, 'provider_keys', { owner_id: ownerId, provider, sealed: secrets.seal(key), hint: keyHint(key) });
  return { configured: true, hint: keyHint(key) };
}

export const clearKey = (db: Database, ownerId: string, provider: KeyProvider) =>
  db.prepare('DELETE FROM provider_keys WHERE owner_id = ? AND provider = ?').run(ownerId, provider);

export const clearKeysOf = (db: Database, ownerId: string) =>
  db.prepare('DELETE FROM provider_keys WHERE owner_id = ?').run(ownerId);

/** The key for a person's run in a workspace: their own goes before the one that the team shares. */
export function keyForRun(
  { db, secrets }: ServerContext,
  personId: string,
  orgId: string,
  provider: KeyProvider,
): string | null {
  const find = db.prepare<string[], { sealed: string }>(
    'SELECT sealed FROM provider_keys WHERE owner_id = ? AND provider = ?',
  );
  const row = find.get(personId, provider) ?? find.get(orgId, provider);
  return row ? secrets.open(row.sealed) : null;
}

/** The key slots of a workspace as one of its members sees them. */
export function keySlots(db: Database, workspace: Workspace, person: { id: string }): ProviderKey[] {
  const slots = (owner: 'org' | 'user', ownerId: string, canManage: boolean) =>
    PROVIDERS.map((provider) => ({
      id: `${owner}-${provider}`,
      owner: owner === 'org' ? 'team' : 'user',
      provider,
      label: PROVIDER_LABELS[provider],
      ...keyState(db, ownerId, provider),
      canManage,
    }));
  return [
    ...(workspace.isPersonal ? [] : slots('org', workspace.id, isManager(workspace))),
    ...slots('user', person.id, true),
  ];
}
