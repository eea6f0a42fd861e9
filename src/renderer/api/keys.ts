import type { CliAuthMode, keyEndpoints } from '../../common/api/keys';
import { client } from './client';
import { workspaceQuery } from './request';

const call = client<typeof keyEndpoints>();

export const fetchAuthStatus = (options?: { orgId?: string }) =>
  call('GET /auth/status', {
    query: workspaceQuery(options?.orgId),
    failure: 'fixed',
    fallback: 'Failed to fetch auth status',
  });

export const setByokKey = (apiKey: string) =>
  call('POST /auth/byok-key', { body: { apiKey }, failure: 'quiet', fallback: 'Failed to save BYOK key' });
export const clearByokKey = () =>
  call('DELETE /auth/byok-key', { failure: 'fixed', fallback: 'Failed to clear BYOK key' });
export const setAnthropicByokKey = (apiKey: string) =>
  call('POST /auth/anthropic-byok-key', {
    body: { apiKey },
    failure: 'quiet',
    fallback: 'Failed to save Anthropic API key',
  });
export const clearAnthropicByokKey = () =>
  call('DELETE /auth/anthropic-byok-key', { failure: 'fixed', fallback: 'Failed to clear Anthropic API key' });
export const setOpenaiByokKey = (apiKey: string) =>
  call('POST /auth/openai-byok-key', { body: { apiKey }, failure: 'quiet', fallback: 'Failed to save OpenAI API key' });
export const clearOpenaiByokKey = () =>
  call('DELETE /auth/openai-byok-key', { failure: 'fixed', fallback: 'Failed to clear OpenAI API key' });

export const setCliAuthMode = (provider: 'anthropic' | 'openai', mode: CliAuthMode) =>
  call('PUT /auth/cli-auth-mode', { body: { provider, mode }, fallback: 'Failed to save sign-in method' });

const orgKey = (id: string, fallback: string) => ({ params: { id }, failure: 'quiet', fallback }) as const;

export const setOrgCursorKey = (orgId: string, apiKey: string) =>
  call('PUT /orgs/:id/cursor-key', { body: { apiKey }, ...orgKey(orgId, 'Failed to save org key') });
export const clearOrgCursorKey = (orgId: string) =>
  call('DELETE /orgs/:id/cursor-key', orgKey(orgId, 'Failed to clear org key'));
export const setOrgAnthropicKey = (orgId: string, apiKey: string) =>
  call('PUT /orgs/:id/anthropic-key', { body: { apiKey }, ...orgKey(orgId, 'Failed to save org Anthropic key') });
export const clearOrgAnthropicKey = (orgId: string) =>
  call('DELETE /orgs/:id/anthropic-key', orgKey(orgId, 'Failed to clear org Anthropic key'));
export const setOrgOpenaiKey = (orgId: string, apiKey: string) =>
  call('PUT /orgs/:id/openai-key', { body: { apiKey }, ...orgKey(orgId, 'Failed to save org OpenAI key') });
export const clearOrgOpenaiKey = (orgId: string) =>
  call('DELETE /orgs/:id/openai-key', orgKey(orgId, 'Failed to clear org OpenAI key'));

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
