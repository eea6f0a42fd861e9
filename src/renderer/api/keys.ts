import type { KeyProvider } from '../../common/agent-tools';
import type { AuthStatus, CliAuthMode, keyEndpoints } from '../../common/api/keys';
import type { ProviderKey } from '../../common/workspaces';
import { client } from './client';
import { workspaceQuery } from './request';

const call = client<typeof keyEndpoints>();

export const fetchAuthStatus = (options?: { orgId?: string }) =>
  call('GET /auth/status', {
    query: workspaceQuery(options?.orgId),
    failure: 'fixed',
    fallback: 'Failed to fetch auth status',
  });

/** Of each key the path, the name by which the answer calls its two fields, and what a failure calls it. */
const OWN_KEYS = {
  cursor: ['/auth/byok-key', 'userByok', 'BYOK key'],
  anthropic: ['/auth/anthropic-byok-key', 'userAnthropicByok', 'Anthropic API key'],
  openai: ['/auth/openai-byok-key', 'userOpenaiByok', 'OpenAI API key'],
} as const;
const ORG_KEYS = {
  cursor: ['/orgs/:id/cursor-key', 'cursorKey', 'org key'],
  anthropic: ['/orgs/:id/anthropic-key', 'anthropicKey', 'org Anthropic key'],
  openai: ['/orgs/:id/openai-key', 'openaiKey', 'org OpenAI key'],
} as const;

export type KeyState = Pick<ProviderKey, 'configured' | 'hint'>;

const stateIn = (answer: Record<string, unknown>, name: string): KeyState => ({
  configured: answer[`${name}Configured`] === true,
  hint: answer[`${name}Hint`] as string | null,
});

export async function setOwnKey(provider: KeyProvider, apiKey: string): Promise<KeyState> {
  const [path, name, label] = OWN_KEYS[provider];
  const fallback = `Failed to save ${label}`;
  return stateIn(await call(`POST ${path}`, { body: { apiKey }, failure: 'quiet', fallback }), name);
}

/** Answers what has changed of the person's `AuthStatus`. */
export async function clearOwnKey(provider: KeyProvider): Promise<Partial<AuthStatus>> {
  const [path, name, label] = OWN_KEYS[provider];
  await call(`DELETE ${path}`, { failure: 'fixed', fallback: `Failed to clear ${label}` });
  return { [`${name}Configured`]: false, [`${name}Hint`]: null };
}

export async function setOrgKey(id: string, provider: KeyProvider, apiKey: string): Promise<KeyState> {
  const [path, name, label] = ORG_KEYS[provider];
  const fallback = `Failed to save ${label}`;
  return stateIn(await call(`PUT ${path}`, { params: { id }, body: { apiKey }, failure: 'quiet', fallback }), name);
}

export function clearOrgKey(id: string, provider: KeyProvider) {
  const [path, , label] = ORG_KEYS[provider];
  return call(`DELETE ${path}`, { params: { id }, failure: 'quiet', fallback: `Failed to clear ${label}` });
}

export const setCliAuthMode = (provider: 'anthropic' | 'openai', mode: CliAuthMode) =>
  call('PUT /auth/cli-auth-mode', { body: { provider, mode }, fallback: 'Failed to save sign-in method' });

const SANDBOX = { json: true, failure: 'quiet' } as const;

export const fetchSandboxAccount = (orgId?: string) =>
  call('GET /workspace/sandbox-account', {
    query: { orgId },
    ...SANDBOX,
    fallback: 'Failed to load cloud sandbox settings',
  });
export const setSandboxAccountEnabled = (orgId: string | undefined, enabled: boolean) =>
  call('PUT /workspace/sandbox-account', {
    body: { orgId: orgId || undefined, enabled },
    ...SANDBOX,
    fallback: 'Failed to update cloud sandbox setting',
  });
export const saveSandboxAccountKey = (orgId: string | undefined, input: { apiKey: string; workspace: string }) =>
  call('PUT /workspace/sandbox-account/key', {
    body: { orgId: orgId || undefined, ...input },
    ...SANDBOX,
    fallback: 'Failed to save Blaxel key',
  });
export const clearSandboxAccountKey = (orgId?: string) =>
  call('DELETE /workspace/sandbox-account/key', {
    query: { orgId },
    ...SANDBOX,
    fallback: 'Failed to remove Blaxel key',
  });

export const fetchEntitlements = (id: string) =>
  call('GET /orgs/:id/entitlements', { params: { id }, fallback: 'Failed to load plan limits' });
export const fetchTokenUsage = (id: string, days = 30) =>
  call('GET /orgs/:id/token-usage', { params: { id }, query: { days }, fallback: 'Failed to load token usage' });
export const creditWorkspaceWallet = (id: string, amountUsd: number, note?: string) =>
  call('POST /admin/orgs/:id/wallet', {
    params: { id },
    body: { amountUsd, note },
    fallback: 'Couldn’t add wallet credit',
  });
