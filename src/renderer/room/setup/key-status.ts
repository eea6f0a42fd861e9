import type { KeyProvider } from '../../../common/agent-tools';
import type { AuthStatus } from '../../../common/api/keys';

/** What there is of one maker's keys. */
interface Keys {
  /** The person's own key is saved; `hint` shows its end. */
  saved: boolean;
  hint: string;
  /** The workspace or the server has one. */
  shared: boolean;
  /** Signed in with a plan, which needs no key. */
  plan: boolean;
}

export interface KeyStatus extends Record<KeyProvider, Keys> {
  /** Whether agents can run in the cloud, which is the workspace server itself. */
  hostsAgents: boolean;
  /** Whether a typed key is kept for later agents. */
  canSave: boolean;
}

/** Nothing is taken to be set up until the server says so. A room's agents run on no plan but that of its host. */
export function keyStatus(answer: Partial<AuthStatus> | null, amHost = true): KeyStatus {
  const status = answer ?? {};
  const keys = (saved = false, hint: string | null = null, shared = false, plan = false): Keys => ({
    saved,
    hint: hint ?? '',
    shared,
    plan: plan && amHost,
  });
  return {
    cursor: keys(status.userByokConfigured, status.userByokHint, status.serverKeyConfigured),
    anthropic: keys(
      status.userAnthropicByokConfigured,
      status.userAnthropicByokHint,
      status.orgAnthropicKeyConfigured || status.serverAnthropicKeyConfigured,
      status.userClaudeAuthMode === 'subscription',
    ),
    openai: keys(
      status.userOpenaiByokConfigured,
      status.userOpenaiByokHint,
      status.orgOpenaiKeyConfigured || status.serverOpenaiKeyConfigured,
      status.userCodexAuthMode === 'subscription',
    ),
    hostsAgents: status.blaxelConfigured ?? status.e2bConfigured ?? false,
    canSave: status.byokAvailable ?? false,
  };
}
