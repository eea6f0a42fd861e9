import { apiJson, apiSend, query, segment, workspaceQs } from './request';

export type CliAuthMode = 'api_key' | 'subscription';

export interface AuthStatus {
  userByokConfigured: boolean;
  userByokHint: string | null;
  userAnthropicByokConfigured: boolean;
  userAnthropicByokHint: string | null;
  userOpenaiByokConfigured: boolean;
  userOpenaiByokHint: string | null;
  orgAnthropicKeyConfigured: boolean;
  orgOpenaiKeyConfigured: boolean;
  serverAnthropicKeyConfigured: boolean;
  serverOpenaiKeyConfigured: boolean;
  serverKeyConfigured: boolean;
  userClaudeAuthMode: CliAuthMode;
  userCodexAuthMode: CliAuthMode;
  /** Whether agents can run in the cloud. */
  blaxelConfigured: boolean;
  /** What older servers call it. */
  e2bConfigured?: boolean;
  byokAvailable: boolean;
}

export interface SandboxAccount {
  configured: boolean;
  enabled: boolean;
  canManage: boolean;
  hint?: string;
}

export interface PlanUsage {
  drivers: number;
  viewers: number;
  activeRooms: number;
  issueRunsToday: number;
  swarmsThisWeek: number;
  sandboxMinutesUsed: number;
  sandboxMinutesIncluded?: number;
  walletBalanceCents?: number;
  walletSpentMonthCents?: number;
  integrations?: number;
  queuedIssues?: number;
  concurrentSandboxes?: number;
  automations?: number;
  triggers?: number;
  automationRunsLastDay?: number;
  askQuestionsToday?: number;
  askQuestionsDailyCap?: number;
  automationRunsPerDayDefault?: number;
  ownedWorkspaces?: number;
}

export interface Entitlements {
  plan: 'free' | 'team' | 'business';
  canCreditWallet: boolean;
  /** A limit that isn't a number is none. */
  limits: Record<string, number | boolean | null | undefined>;
  usage: PlanUsage;
}

interface TokenSums {
  inputTokens: number;
  outputTokens: number;
  turns: number;
  costCents: number;
}

export interface TokenUsageReport {
  totals: TokenSums;
  byModel: ({ modelId: string; backend: string; surface: string } & TokenSums)[];
}

export const fetchAuthStatus = (options?: { orgId?: string }) =>
  apiJson<AuthStatus>(`/auth/status${workspaceQs(options?.orgId)}`, {
    failure: 'fixed',
    fallback: 'Failed to fetch auth status',
  });

const setOwnKey = (path: string, apiKey: string, fallback: string) =>
  apiJson<Partial<AuthStatus>>(path, { method: 'POST', body: { apiKey }, failure: 'quiet', fallback });
const clearOwnKey = (path: string, fallback: string) => apiSend(path, { method: 'DELETE', failure: 'fixed', fallback });

export const setByokKey = (apiKey: string) => setOwnKey('/auth/byok-key', apiKey, 'Failed to save BYOK key');
export const clearByokKey = () => clearOwnKey('/auth/byok-key', 'Failed to clear BYOK key');
export const setAnthropicByokKey = (apiKey: string) =>
  setOwnKey('/auth/anthropic-byok-key', apiKey, 'Failed to save Anthropic API key');
export const clearAnthropicByokKey = () => clearOwnKey('/auth/anthropic-byok-key', 'Failed to clear Anthropic API key');
export const setOpenaiByokKey = (apiKey: string) =>
  setOwnKey('/auth/openai-byok-key', apiKey, 'Failed to save OpenAI API key');
export const clearOpenaiByokKey = () => clearOwnKey('/auth/openai-byok-key', 'Failed to clear OpenAI API key');

export const setCliAuthMode = (provider: 'anthropic' | 'openai', mode: CliAuthMode) =>
  apiJson<Pick<AuthStatus, 'userClaudeAuthMode' | 'userCodexAuthMode'>>('/auth/cli-auth-mode', {
    method: 'PUT',
    body: { provider, mode },
    fallback: 'Failed to save sign-in method',
  });

const setOrgKey = (orgId: string, key: string, apiKey: string, fallback: string) =>
  apiJson<Record<string, unknown>>(`/orgs/${segment(orgId)}/${key}`, {
    method: 'PUT',
    body: { apiKey },
    failure: 'quiet',
    fallback,
  });
const clearOrgKey = (orgId: string, key: string, fallback: string) =>
  apiSend(`/orgs/${segment(orgId)}/${key}`, { method: 'DELETE', failure: 'quiet', fallback });

export const setOrgCursorKey = (orgId: string, apiKey: string) =>
  setOrgKey(orgId, 'cursor-key', apiKey, 'Failed to save org key');
export const clearOrgCursorKey = (orgId: string) => clearOrgKey(orgId, 'cursor-key', 'Failed to clear org key');
export const setOrgAnthropicKey = (orgId: string, apiKey: string) =>
  setOrgKey(orgId, 'anthropic-key', apiKey, 'Failed to save org Anthropic key');
export const clearOrgAnthropicKey = (orgId: string) =>
  clearOrgKey(orgId, 'anthropic-key', 'Failed to clear org Anthropic key');
export const setOrgOpenaiKey = (orgId: string, apiKey: string) =>
  setOrgKey(orgId, 'openai-key', apiKey, 'Failed to save org OpenAI key');
export const clearOrgOpenaiKey = (orgId: string) => clearOrgKey(orgId, 'openai-key', 'Failed to clear org OpenAI key');

const sandboxAccountRequest = (path: string, method: 'GET' | 'PUT' | 'DELETE', fallback: string, body?: object) =>
  apiJson<SandboxAccount>(`/workspace/sandbox-account${path}`, {
    method,
    body,
    json: true,
    failure: 'quiet',
    fallback,
  });

export const fetchSandboxAccount = (orgId?: string) =>
  sandboxAccountRequest(query({ orgId }), 'GET', 'Failed to load cloud sandbox settings');
export const setSandboxAccountEnabled = (orgId: string | undefined, enabled: boolean) =>
  sandboxAccountRequest('', 'PUT', 'Failed to update cloud sandbox setting', { orgId: orgId || undefined, enabled });
export const saveSandboxAccountKey = (orgId: string | undefined, input: { apiKey: string; workspace: string }) =>
  sandboxAccountRequest('/key', 'PUT', 'Failed to save Blaxel key', { orgId: orgId || undefined, ...input });
export const clearSandboxAccountKey = (orgId?: string) =>
  sandboxAccountRequest(`/key${query({ orgId })}`, 'DELETE', 'Failed to remove Blaxel key');

export const fetchEntitlements = (orgId: string) =>
  apiJson<Entitlements>(`/orgs/${segment(orgId)}/entitlements`, { fallback: 'Failed to load plan limits' });
export const fetchTokenUsage = (orgId: string, days = 30) =>
  apiJson<TokenUsageReport>(`/orgs/${segment(orgId)}/token-usage${query({ days })}`, {
    fallback: 'Failed to load token usage',
  });
export const creditWorkspaceWallet = (orgId: string, amountUsd: number, note?: string) =>
  apiSend(`/admin/orgs/${segment(orgId)}/wallet`, {
    method: 'POST',
    body: { amountUsd, note },
    fallback: 'Couldn’t add wallet credit',
  });
