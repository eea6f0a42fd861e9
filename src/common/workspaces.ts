/** Workspaces with their people, machines, keys and notices. */
import type { AgentBackendKind, KeyProvider } from './agent-tools';
import type { FailureCode } from './failure-codes';
import type { NoticeKind } from './notices';
import type { AgentToolInfo, MachineStats, ModelOption } from './worker';

export type OrgRole = 'owner' | 'admin' | 'member';

export interface Org {
  /** Begins with "pers_" for a personal workspace, and only there. */
  id: string;
  name: string;
  isPersonal: boolean;
  avatarUrl: string | null;
  allowedDomains: string[];
  /** The asking person's role. */
  role: OrgRole;
  memberCount: number;
}

export interface OrgMember {
  userId: string;
  name: string;
  email: string;
  role: OrgRole;
  avatarUrl: string | null;
}

export interface OrgInvite {
  code: string;
  role: 'admin' | 'member';
  /** Whom it was mailed to; null for a link to share. */
  email: string | null;
}

export interface InviteEmailResult {
  sent: string[];
  failed: { email: string; error: string }[];
}

export interface UserNotification {
  id: string;
  kind: NoticeKind;
  title: string;
  body: string;
  roomName: string;
  roomId?: string;
  /** A path inside the app, or a web or mail address. */
  href?: string;
  readAt: number | null;
  createdAt: number;
}

export type MachineVisibility = 'everyone' | 'admins' | 'selected';

export interface Machine {
  id: string;
  name: string;
  kind: 'personal' | 'team';
  orgId?: string;
  os: string;
  arch: string;
  hostname: string;
  client: string;
  headless: boolean;
  online: boolean;
  lastSeenAt: number;
  createdAt: number;
  activeRuns: number;
  maxConcurrent: number;
  agents: AgentToolInfo[];
  stats: MachineStats | null;
  allowedRoots: string[];
  visibility: MachineVisibility;
  memberIds: string[];
  keyPolicy: 'team_keys' | 'machine';
  terminalEnabled: boolean;
  canManage: boolean;
  /** Its Nuvra is of an early version. */
  isOutdated?: true;
}

export interface MachineSetupToken {
  id: string;
  name: string;
  kind: 'personal' | 'team';
  expiresAt: number;
  uses: number;
  maxUses: number;
}

export interface GithubStatus {
  connected: boolean;
  login?: string;
  avatarUrl?: string;
  hint?: string;
  /** GitHub has refused the token since it was stored. */
  isRefused?: boolean;
  canManage: boolean;
  oauthAvailable: boolean;
  appAvailable: boolean;
  appConnected: boolean;
  appAccountLogin?: string;
  appAvatarUrl?: string;
}

export interface ProviderKey {
  id: string;
  owner: string;
  provider: KeyProvider;
  label: string;
  configured: boolean;
  hint: string | null;
  canManage: boolean;
}

export interface AgentBackendOption {
  backend: AgentBackendKind;
  label: string;
  ready: boolean;
  reason: string | null;
  auth: string;
  defaultModel: string;
  models: ModelOption[];
}

export const PERSONAL_ORG_ID_PREFIX = 'pers_';

/** Whether it is the personal workspace's own id. */
export const isPersonalOrganizationId = (orgId: string | null | undefined): boolean =>
  Boolean(orgId?.startsWith(PERSONAL_ORG_ID_PREFIX));

/** Absent, "personal" and the personal workspace's own id all name the personal workspace. */
export const isPersonalWorkspace = (orgId: string | null | undefined): boolean =>
  !orgId || orgId === 'personal' || isPersonalOrganizationId(orgId);

/** The body of every failed answer of the server. */
export interface ApiErrorBody {
  error: string;
  code?: FailureCode;
  /** The id of the machine or agent that is in the way. Earlier servers don't send it. */
  about?: string;
}
