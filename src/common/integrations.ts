/** A workspace's connections to outside tools, the rules for them, and what was done with them. */

export type ConnectionScope = 'org' | 'personal';
export type TeamAccess = 'read' | 'read_write';
export type ConnectionHealth = 'healthy' | 'error' | 'expiring' | 'unknown';

export interface ConnectionTool {
  /** Its name inside its provider. */
  name: string;
  description?: string;
  /** Creates, changes or deletes something outside. */
  write: boolean;
}

/** The name under which runs and the policy know a tool. */
export const fullToolName = (provider: string, name: string) => `${provider}__${name}`;

/** What a call of an outside tool goes through, in words: two connections may have tools of the same name. */
export interface CallRoute {
  /** The connection's name, with the host of a custom server. */
  connector: string;
  /** Whose account is used. */
  account: string;
}

/** Never carries a credential. */
export interface IntegrationConnection {
  id: string;
  provider: string;
  scope: ConnectionScope;
  /** Whose it is; of a team connection, who made it. */
  userId: string;
  userName?: string;
  label: string;
  tokenHint: string;
  tools: ConnectionTool[];
  teamAccess: TeamAccess;
  securityReviewed: boolean;
  health: ConnectionHealth;
  lastError?: string;
  /** Why no agent may use it at the moment. */
  refusal?: string;
  lastCheckedAt?: number;
  expiresAt: number | null;
  providerLogoUrl?: string;
  /** Of a custom or self-hosted server, without user and query. */
  mcpUrl?: string;
}

export interface IntegrationConnections {
  org: IntegrationConnection[];
  personal: IntegrationConnection[];
  /** The other members' personal connections, which can be borrowed. */
  teammates: IntegrationConnection[];
}

export interface RoomIntegrations {
  /** Agents pass over one that never worked, or that the workspace doesn't allow. */
  mine: (Pick<IntegrationConnection, 'provider' | 'label'> & { isUsed?: boolean })[];
  team: (Pick<IntegrationConnection, 'id' | 'provider' | 'label' | 'teamAccess'> & { enabledInRoom: boolean })[];
  canManage: boolean;
}

export interface IntegrationBundle {
  /** The full names of the tools that the person's runs get. */
  bundle: string[];
  preamble: string[];
}

export interface ConnectField {
  name: string;
  label: string;
  description?: string;
  secret?: boolean;
}

export type LeaseState = 'pending' | 'approved' | 'denied' | 'expired' | 'revoked';

export interface ConnectionLease {
  id: string;
  provider: string;
  ownerUserId: string;
  ownerName?: string;
  requesterUserId: string;
  requesterName?: string;
  reason?: string;
  /** Absent: any room. */
  roomId?: string;
  /** Where the reader may open it. */
  roomName?: string;
  ttlMinutes: number;
  expiresAt?: number;
  status: LeaseState;
  createdAt: number;
}

export const MIN_LEASE_MINUTES = 5;
export const MAX_LEASE_MINUTES = 1440;

export interface IntegrationPolicy {
  instantEnabled: boolean;
  externalWrites: 'allow' | 'approval' | 'disabled';
  /** Whether approval is also for "Automatic" automations, but for admins' own. */
  holdsAutomations: boolean;
  allowLeasing: boolean;
  leaseTtlMinutes: number;
  leaseSlackNotify: boolean;
  allowCustomMcp: boolean;
  toolAllowlist: string[];
  blockedTools: string[];
  customMcpHosts: string[];
}

export type AuditOutcome = 'ok' | 'error' | 'blocked' | 'approval_requested';

/** Where a call was made. */
export interface AuditPlace {
  roomId?: string;
  issueId?: string;
  swarmId?: string;
  automationId?: string;
  automationRunId?: string;
  automationName?: string;
}

export interface IntegrationAuditEntry extends AuditPlace, Partial<CallRoute> {
  id: string;
  tool: string;
  write: boolean;
  userName?: string;
  /** What the session, issue or swarm is called, where the reader may open it. */
  placeName?: string;
  /** "own", "lease", "team" or "none"; "instant_account" is paid from the wallet. */
  credentialSource: string;
  connectionScope?: ConnectionScope;
  /** In dollars. */
  instantCharge?: number | string;
  outcome: AuditOutcome;
  error?: string;
  createdAt: number;
}
