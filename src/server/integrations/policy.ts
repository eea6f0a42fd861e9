/*
 * Keeps a workspace's policy on outside connections and judges single connections by it.
 * `changePolicy` is where the policy is saved, and `allowCustomHost` goes through it too, so each
 * save here is followed by the event and the broadcast in the same transaction. `whyNotAllowed`
 * reads nothing itself: the caller passes a policy it has read, and can judge many connections by
 * that one.
 */
import { isHostOfApp } from '../../common/integration-catalog';
import type { IntegrationPolicy } from '../../common/integrations';
import type { ServerContext } from '../core/app';
import type { Database } from '../core/database';
import { conflict } from '../core/failure';
import { storedOptions } from '../core/stored-options';
import { transaction } from '../core/transaction';
import { broadcast, type ConnectionRow } from './connection';

export const NO_HOSTED_TOOLS = 'This server offers no hosted tools.';

const stored = storedOptions<IntegrationPolicy>('integration_policies', 'body', {
  instantEnabled: false,
  externalWrites: 'approval',
  holdsAutomations: false,
  allowLeasing: true,
  leaseTtlMinutes: 60,
  leaseSlackNotify: false,
  allowCustomMcp: false,
  toolAllowlist: [],
  blockedTools: [],
  customMcpHosts: [],
});
export const policyOf = stored.read;

/** Whether writes of "Automatic" automations wait for approval too. */
export function holdsAutomations(db: Database, orgId: string): boolean {
  // `holdsAutomations` counts only under 'approval'. With another value of `externalWrites` it
  // stays stored but has no effect.
  const policy = policyOf(db, orgId);
  return policy.externalWrites === 'approval' && policy.holdsAutomations;
}

export function changePolicy(ctx: ServerContext, orgId: string, patch: Partial<IntegrationPolicy>): IntegrationPolicy {
  if (patch.instantEnabled) throw conflict(NO_HOSTED_TOOLS);
  if (patch.leaseSlackNotify && !ctx.config.slackWebhookUrl) {
    throw conflict('This server has no Slack webhook. Ask whoever runs it to set one.');
  }
  // The merge is shallow, so a list in the patch replaces the stored one: `blockedTools: ['b']`
  // over `['a']` leaves `['b']`.
  const policy = { ...policyOf(ctx.db, orgId), ...patch };
  transaction(ctx, () => {
    stored.save(ctx.db, orgId, policy);
    ctx.events.emit('tools-withdrawn', orgId);
    broadcast(ctx, orgId, 'integration-status');
  });
  return policy;
}

/** A line of the list may also be a whole address, or name a port. */
function hostIn(line: string): string | undefined {
  // Without a scheme, `localhost:3000` would parse with `localhost:` as its protocol and no host.
  // The port is dropped and capitals are lowered, so `MCP.test:8443` gives `mcp.test`.
  const address = /^https?:\/\//i.test(line) ? line : `http://${line}`;
  return URL.canParse(address) ? new URL(address).hostname : undefined;
}

const allowsHost = ({ customMcpHosts }: IntegrationPolicy, host: string) =>
  customMcpHosts.some((line) => hostIn(line) === host);

/** Why the workspace lets no agent use a connection. An app at an address of somebody's own is a custom server too. */
export function whyNotAllowed(
  policy: IntegrationPolicy,
  { provider, label, host, reviewed }: ConnectionRow,
): string | undefined {
  // Comes before the switch and the host list, so neither holds back an app at its own host.
  if (isHostOfApp(provider, host)) return undefined;
  const isCustom = provider === 'custom';
  if (!policy.allowCustomMcp) {
    const why = isCustom ? '' : `, and ${label} is connected at ${host}`;
    return `Custom MCP servers are switched off in this workspace${why}.`;
  }
  if (!allowsHost(policy, host)) return `The host of ${label}, ${host}, isn’t allowed in this workspace.`;
  return isCustom && !reviewed ? `${label} needs a security review first.` : undefined;
}

export function allowCustomHost(ctx: ServerContext, orgId: string, host: string): void {
  // A line that names a port or scheme counts as the host already, so no second line is added; the
  // switch is turned on either way.
  const policy = policyOf(ctx.db, orgId);
  const customMcpHosts = allowsHost(policy, host) ? policy.customMcpHosts : [...policy.customMcpHosts, host];
  changePolicy(ctx, orgId, { allowCustomMcp: true, customMcpHosts });
}
