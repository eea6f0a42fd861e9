import { z } from 'zod';
import type { GithubStatus, ProviderKey } from '../workspaces';
import { answer, type Endpoints } from './endpoint';
import { inWorkspace } from './workspace-query';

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
  /** Why the account can't be switched on at this server. */
  unavailable?: string;
}

/** Each feature gives its own counts; one that is absent reads as 0. */
export interface PlanUsage {
  drivers?: number;
  viewers?: number;
  activeRooms?: number;
  issueRunsToday?: number;
  swarmsThisWeek?: number;
  sandboxMinutesUsed?: number;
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

export interface TokenSums {
  inputTokens: number;
  outputTokens: number;
  turns: number;
  costCents: number;
}

export interface TokenUsageReport {
  totals: TokenSums;
  byModel: ({ modelId: string; backend: string; surface: string } & TokenSums)[];
}

export interface WorkspaceOverview {
  github: GithubStatus;
  keys: ProviderKey[];
}

export interface GithubRepository {
  url: string;
  fullName?: string;
  private?: boolean;
  defaultBranch?: string;
}

export type SignInModes = Pick<AuthStatus, 'userClaudeAuthMode' | 'userCodexAuthMode'>;

/** Whether a key is stored and its last characters, under the name that the answers give its slot. */
export type NamedKeyState<Name extends string> = Record<`${Name}Configured`, boolean> &
  Record<`${Name}Hint`, string | null>;

const saveKey = <Name extends string>() => ({
  body: z.object({ apiKey: z.string() }),
  answer: answer<NamedKeyState<Name>>(),
});
const github = answer<GithubStatus>();
const sandboxAccount = answer<SandboxAccount>();

export const keyEndpoints = {
  'GET /auth/status': { query: inWorkspace, answer: answer<AuthStatus>() },
  'PUT /auth/cli-auth-mode': {
    body: z.object({ provider: z.enum(['anthropic', 'openai']), mode: z.enum(['api_key', 'subscription']) }),
    answer: answer<SignInModes>(),
  },
  'GET /workspace': { query: inWorkspace, answer: answer<WorkspaceOverview>() },

  'POST /auth/byok-key': saveKey<'userByok'>(),
  'DELETE /auth/byok-key': {},
  'POST /auth/anthropic-byok-key': saveKey<'userAnthropicByok'>(),
  'DELETE /auth/anthropic-byok-key': {},
  'POST /auth/openai-byok-key': saveKey<'userOpenaiByok'>(),
  'DELETE /auth/openai-byok-key': {},

  'PUT /orgs/:id/cursor-key': saveKey<'cursorKey'>(),
  'DELETE /orgs/:id/cursor-key': {},
  'PUT /orgs/:id/anthropic-key': saveKey<'anthropicKey'>(),
  'DELETE /orgs/:id/anthropic-key': {},
  'PUT /orgs/:id/openai-key': saveKey<'openaiKey'>(),
  'DELETE /orgs/:id/openai-key': {},

  'GET /workspace/github': { query: inWorkspace, answer: github },
  'POST /workspace/github': { body: inWorkspace.extend({ token: z.string() }), answer: github },
  'DELETE /workspace/github': { query: inWorkspace, answer: github },
  'GET /workspace/github/repos': {
    waits: true,
    query: inWorkspace,
    answer: answer<{ repositories: GithubRepository[] }>(),
  },
  // The repositories that the workspace's Cursor account knows.
  'POST /repositories': { body: inWorkspace, answer: answer<{ repositories: { url: string }[] }>() },

  'GET /workspace/sandbox-account': { query: inWorkspace, answer: sandboxAccount },
  'PUT /workspace/sandbox-account': { body: inWorkspace.extend({ enabled: z.boolean() }), answer: sandboxAccount },
  'PUT /workspace/sandbox-account/key': {
    body: inWorkspace.extend({ apiKey: z.string(), workspace: z.string() }),
    answer: sandboxAccount,
  },
  'DELETE /workspace/sandbox-account/key': { query: inWorkspace, answer: sandboxAccount },

  'GET /orgs/:id/entitlements': { answer: answer<Entitlements>() },
  'GET /orgs/:id/token-usage': {
    query: z.object({ days: z.coerce.number().int().min(1).max(3650).default(30) }),
    answer: answer<TokenUsageReport>(),
  },
  // This server refuses every credit, so it asks nothing of the body.
  'POST /admin/orgs/:id/wallet': { body: z.unknown() },
} satisfies Endpoints;
