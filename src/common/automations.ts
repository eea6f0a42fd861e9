/** Instructions that an agent runs on a schedule or on an event, and what came of them. */
import type { ActionDraft, ChatAttachment } from './chat';
import type { CallRoute } from './integrations';
import type { AgentBackendKind, McpToolRef } from './worker';

export const AUTOMATION_MODES = ['auto', 'approval', 'suggest_only'] as const;
export type AutomationMode = (typeof AUTOMATION_MODES)[number];

export const MAX_AUTOMATION_NAME_LENGTH = 120;
export const MAX_AUTOMATION_PROMPT_LENGTH = 50_000;
export const MAX_AUTOMATION_TRIGGERS = 20;
export const MAX_AUTOMATION_ACTIONS = 20;
export const MAX_AUTOMATION_FILE_BYTES = 10 * 1024 * 1024;

export interface AutomationPolicy {
  maxRunsPerDay: number;
  approvalTtlHours: number;
  maxRunMinutes: number;
}

export const DEFAULT_AUTOMATION_POLICY: AutomationPolicy = {
  maxRunsPerDay: 100,
  approvalTtlHours: 24,
  maxRunMinutes: 30,
};
/** Each limit is at least 1. */
export const MAX_AUTOMATION_POLICY: AutomationPolicy = {
  maxRunsPerDay: 1000,
  approvalTtlHours: 168,
  maxRunMinutes: 240,
};

export const NOTICE_RECIPIENTS = ['owner', 'room_members', 'org_admins', 'everyone', 'selected'] as const;
type NoticeRecipients = (typeof NOTICE_RECIPIENTS)[number];
export const NOTICE_CHANNELS = ['in_app', 'slack'] as const;
type NoticeChannel = (typeof NOTICE_CHANNELS)[number];

/** Its texts may hold `{{event.path}}`. */
export interface NotifyAction {
  type: 'notify';
  recipients: NoticeRecipients;
  memberIds: string[];
  channels: NoticeChannel[];
  title: string;
  body: string;
  /** Empty leads to the run. */
  href: string;
}

export interface SpacePostAction {
  type: 'space_post';
  roomId: string;
  /** Absent: "general". */
  spaceId?: string;
  message: string;
}

export type AutomationAction = NotifyAction | SpacePostAction;

export interface Automation {
  id: string;
  /** Null is the personal workspace. */
  orgId: string | null;
  name: string;
  /** Empty in lists. */
  prompt: string;
  promptVersion: number;
  mode: AutomationMode;
  enabled: boolean;
  /** A rule: no agent runs, only the actions are delivered. */
  notificationOnly: boolean;
  executorBackend: AgentBackendKind;
  executorModelId: string;
  /** Null is the cloud. */
  executorMachineId: string | null;
  /** Providers; empty means all. */
  toolScopes: string[];
  policy: AutomationPolicy;
  actions: AutomationAction[];
  /** Changes only with the settings: not with runs, nor with pausing and resuming. */
  updatedAt: number;
  lastRunAt: number | null;
}

export type TriggerKind = 'manual' | 'schedule' | 'composio_event';
export const MISFIRE_POLICIES = ['skip', 'run_once', 'catch_up'] as const;
export type MisfirePolicy = (typeof MISFIRE_POLICIES)[number];

/** A dotted path into the event, and one of the three tests. */
export interface FilterCondition {
  path: string;
  equals?: unknown;
  contains?: unknown;
  exists?: boolean;
}

export interface EventFilter {
  all?: FilterCondition[];
  any?: FilterCondition[];
}

export interface AutomationTrigger {
  id: string;
  kind: TriggerKind;
  enabled: boolean;
  /** The event's settings, beside `concurrencyKey` and the server's own `scheduleAnchorAt`. */
  config: Record<string, unknown>;
  scheduleRrule?: string;
  scheduleTimezone?: string;
  misfirePolicy?: MisfirePolicy;
  connectionId?: string;
  composioTriggerSlug?: string;
  eventFilter?: EventFilter;
  nextRunAt: number | null;
  lastFiredAt: number | null;
  /** Why it can't start anything, in a sentence. */
  failure?: string;
}

/** A kind of event that a connection has. */
export interface TriggerType {
  slug: string;
  name: string;
  description?: string;
  /** The JSON schema of its settings. */
  config: Record<string, unknown>;
  /** A sample of its events, or their JSON schema. */
  payload?: unknown;
}

export type AutomationRunStatus = 'queued' | 'running' | 'awaiting_approval' | 'completed' | 'failed' | 'cancelled';
const LIVE_RUN_STATUSES: readonly AutomationRunStatus[] = ['queued', 'running', 'awaiting_approval'];
export const isLiveRun = (status: string | null | undefined) => LIVE_RUN_STATUSES.some((live) => live === status);

export interface AutomationRun {
  id: string;
  status: AutomationRunStatus;
  /** "manual", "schedule", or "composio" for an outside event. */
  source: string;
  createdAt: number;
  startedAt: number | null;
  finishedAt: number | null;
  /** Markdown. In a snapshot only the newest completed run that has one carries it; in a list none does. */
  outputText?: string;
  summary?: string;
  error?: string;
  /** What it, or only its files, waits for, as with a machine that is away. Not in lists. */
  absence?: string;
  openDrafts: number;
  executorBackend: AgentBackendKind;
}

export interface RunToolEntry {
  kind: 'tool_start' | 'tool_done';
  callId: string;
  name: string;
  detail?: string;
  path?: string;
  integration?: McpToolRef;
  isError?: boolean;
}

export type RunTranscriptEntry =
  | { kind: 'user' | 'thinking' | 'assistant' | 'error'; text: string }
  | { kind: 'room_turn'; roomId: string; agentId?: string; text: string }
  | RunToolEntry;

export type RunArtifact = ChatAttachment;
/** With a `roomId` it stands in that session's chat too. */
export type RunDraft = ActionDraft & { runId: string; roomId?: string };
export const isOpenDraft = ({ status }: Pick<ActionDraft, 'status'>) => status === 'draft' || status === 'failed';
/** Whether it waits for people: one that can't be sent any more doesn't. */
export const isSendableDraft = (draft: Pick<ActionDraft, 'status'> & { isVoid?: boolean | number }) =>
  isOpenDraft(draft) && !draft.isVoid;

export interface AutomationRunDetail extends AutomationRun {
  transcript: RunTranscriptEntry[];
  drafts: RunDraft[];
  artifacts: RunArtifact[];
}

export interface AutomationApproval {
  id: string;
  runId: string;
  toolName: string;
  /** Missing once its connection is. */
  route?: CallRoute;
  /** The call's arguments as text; may be empty. */
  detail: string;
  createdAt: number;
  /** Until when somebody can decide; absent on older servers. */
  expiresAt?: number;
}

/** Of decisions and of all else, how many come with the automation itself. */
export const NEWEST_EVENTS = 50;

export interface AutomationEvent {
  id: string;
  /** In snake_case, such as "run_completed". */
  kind: string;
  message?: string;
  runId?: string;
  createdAt: number;
}

/** Whether the activity's entries of this kind quote what strangers wrote. */
export const quotesEvent = (kind: string) => kind === 'trigger_fired' || kind === 'run_skipped';

export interface AutomationListItem {
  automation: Automation;
  triggers: AutomationTrigger[];
  /** Newest first. In a list: the latest and the live ones. */
  runs: AutomationRun[];
  /** Only what still waits for somebody. */
  approvals: AutomationApproval[];
  openDrafts: number;
}

/** A skill that the instructions name. Runs read it as it was pinned. */
export interface NamedSkill {
  id: string;
  name: string;
  /** 0 where it isn't pinned, and no run can read it. */
  pinnedRevision: number;
  latestRevision: number;
}

export interface AutomationSnapshot extends Omit<AutomationListItem, 'openDrafts'> {
  /** Newest first. */
  events: AutomationEvent[];
  /** All of the runs shown, and the open ones of older runs. */
  drafts: RunDraft[];
  canManage: boolean;
  /** Where runs go to a room's agent. Those of its skills that others chose may be `unread`. */
  runsAs?: { roomId: string; roomName: string; agentId?: string; agentLabel: string; unread?: string[] };
  trackingDoc?: { id: string; title: string; updatedAt: number; version: number };
  /** Absent on older servers. */
  skills?: NamedSkill[];
  /** Which others they name that its runs can't read; absent where there are none. */
  lostSkills?: string;
  /** Why the runs have nobody's own accounts and private docs; absent where they have their person's. */
  sharedOnly?: string;
  /** That writes of an "Automatic" one wait for approval all the same; absent where they don't. */
  heldWrites?: string;
}

export type EventNotificationRule = Pick<AutomationListItem, 'automation' | 'triggers'>;

export interface AutomationDelivery {
  id: string;
  status: 'pending' | 'sending' | 'sent' | 'retrying' | 'failed';
  channel: NoticeChannel | 'space';
  attempts: number;
  maxAttempts: number;
  title?: string;
  lastError?: string;
  sentAt?: number;
  createdAt: number;
}

export interface RunTargetRoom {
  id: string;
  name: string;
  agents: { id: string; label: string }[];
}

export type AutomationAttachment = Omit<ChatAttachment, 'size'>;

export interface NotificationTemplate {
  title: string;
  body: string;
}
