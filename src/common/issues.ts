/** Issues: tickets that an agent works on in the background, and the rules that pages and server share. */

import type { ChatAttachment } from './chat';
import type { AgentBackendKind } from './worker';

export const ISSUE_STATUSES = [
  'draft',
  'queued',
  'running',
  'needs_input',
  'in_review',
  'done',
  'failed',
  'cancelled',
] as const;
export type IssueStatus = (typeof ISSUE_STATUSES)[number];

/** Most pressing first. "none" comes only from an import. */
export const ISSUE_PRIORITIES = ['urgent', 'high', 'medium', 'low', 'none'] as const;
export type IssuePriority = (typeof ISSUE_PRIORITIES)[number];

export const DEFAULT_PICKUP_DELAY_MS = 600_000;
export const MAX_ISSUE_ATTACHMENTS = 8;
/** Of all files of an issue together. */
export const MAX_ISSUE_ATTACHMENT_BYTES = 20 * 1024 * 1024;
export const ISSUE_ATTACHMENTS_TOO_LARGE = 'The files of an issue may be 20 MB together at most.';

export type IssueAttachment = ChatAttachment;

export interface IssueEvent {
  id: string;
  /** Words joined by underscores. */
  kind: string;
  message?: string;
  createdAt: number;
}

export interface Issue {
  id: string;
  /** Absent in the personal workspace. */
  orgId?: string;
  title: string;
  /** Empty in the list, like `attachments`. */
  description: string;
  /** An agent filed it. */
  isByAgent?: boolean;
  /** Why its agent has nobody's own accounts and private docs. */
  sharedOnly?: string;
  status: IssueStatus;
  priority: IssuePriority;
  repoUrl: string;
  startingRef: string;
  branch?: string;
  prUrl?: string;
  /** Older servers don't tell. */
  prState?: 'open' | 'merged' | 'closed' | 'reverted';
  /** Absent in the list, like `events`. */
  writeupMd?: string;
  /** The agent's files that the writeup links and doesn't show itself. */
  writeupFiles?: IssueAttachment[];
  error?: string;
  /** The current or last attempt; 0 before the first. */
  attempt: number;
  backend?: AgentBackendKind;
  modelId?: string;
  /** Absent in the cloud. */
  machineId?: string;
  machineName?: string;
  creatorName?: string;
  cursorAgentId?: string;
  runAfter: number;
  createdAt: number;
  /** Grows with every change, a new event included. */
  updatedAt: number;
  startedAt?: number;
  finishedAt?: number;
  externalProvider?: string;
  externalIdentifier?: string;
  externalUrl?: string;
  attachments: IssueAttachment[];
  /** Newest first. */
  events?: IssueEvent[];
  /** What to say while its agent can't start, go on or deliver, as with a machine that is away. */
  absence?: string;
}

export interface IssuePickupSettings {
  defaultPickupDelayMs: number;
  autoStart: boolean;
  maxConcurrent: number;
  allowAgentSpawn: boolean;
  maxSpawnPerBatch: number;
  backend?: AgentBackendKind;
  modelId?: string;
  /** Null is the cloud. */
  machineId?: string | null;
}

const STATUS_LABELS: Record<IssueStatus, string> = {
  draft: 'Draft',
  queued: 'Queued',
  running: 'Running',
  needs_input: 'Needs input',
  in_review: 'In review',
  done: 'Done',
  failed: 'Failed',
  cancelled: 'Cancelled',
};

const isOneOf =
  (...statuses: IssueStatus[]) =>
  (status: unknown): boolean =>
    statuses.includes(status as IssueStatus);

export const isIssueStatus = (value: unknown): value is IssueStatus => ISSUE_STATUSES.includes(value as IssueStatus);
export const issueStatusLabel = (status: unknown) => (isIssueStatus(status) ? STATUS_LABELS[status] : undefined);

export const issueStatusIsActive = isOneOf('queued', 'running', 'needs_input');
export const canQueueIssue = isOneOf('draft', 'failed', 'cancelled');
export const canRunIssueNow = isOneOf('draft', 'queued', 'failed', 'in_review');
export const canCancelIssue = isOneOf('draft', 'queued', 'running');
export const canRetryIssue = isOneOf('failed', 'cancelled', 'needs_input');
export const canMarkIssueDone = isOneOf('in_review');
export const canChangeIssueAgent = isOneOf('draft', 'queued', 'needs_input', 'in_review', 'failed', 'cancelled');
export const canDeleteIssue = (status: unknown): boolean => status !== 'running';

/** The first Linear key in a text, such as "PER-9" in a ticket's address. */
export function parseLinearIdentifier(raw: unknown): string | null {
  if (typeof raw !== 'string') return null;
  return /\b[a-z][a-z0-9]*-\d+\b/i.exec(raw)?.[0].toUpperCase() ?? null;
}

export interface LinearIssuePreview {
  id?: string;
  identifier?: string;
  title: string;
  alreadyImported: boolean;
}

/** An issue as an import or an agent's tool names it. */
export interface FiledIssue {
  id: string;
  title: string;
  status: IssueStatus;
  backend: AgentBackendKind;
  modelId?: string;
  identifier?: string;
}

export interface LinearImportResult {
  created: FiledIssue[];
  /** The issues that those tickets became before. */
  skipped: FiledIssue[];
  /** Each sentence names its ticket. */
  errors: { identifier: string; error: string }[];
}

export interface OrchestrationBatchItem {
  id: string;
  issueId?: string;
  /** The issue's key in an outside tracker. */
  externalIdentifier?: string;
  title: string;
  outcome: 'created' | 'spawned' | 'skipped' | 'failed';
}

/** The issues and helper agents that one run, or one import, made. */
export interface OrchestrationBatch {
  id: string;
  title: string;
  items: OrchestrationBatchItem[];
}
