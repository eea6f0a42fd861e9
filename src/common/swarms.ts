/** Swarms: teams of agents that work on one goal under a budget, and the rules that pages and server share. */

import type { AgentBackendKind } from './worker';

export type SwarmStatus =
  'draft' | 'planning' | 'researching' | 'awaiting_approval' | 'building' | 'paused' | 'stopped' | 'done' | 'failed';

/** A swarm starts cycles only in these. */
const ACTIVE_SWARM_STATUSES: readonly SwarmStatus[] = ['planning', 'researching', 'building'];
const TERMINAL_SWARM_STATUSES: readonly SwarmStatus[] = ['stopped', 'done', 'failed'];

export const isActiveSwarmStatus = (status: SwarmStatus) => ACTIVE_SWARM_STATUSES.includes(status);
export const isTerminalSwarmStatus = (status: SwarmStatus) => TERMINAL_SWARM_STATUSES.includes(status);
export const canStartSwarm = (status: SwarmStatus) => status === 'draft';
export const canPauseSwarm = (status: SwarmStatus) => isActiveSwarmStatus(status) || status === 'awaiting_approval';
export const canResumeSwarm = (status: SwarmStatus) => status === 'paused';
export const canStopSwarm = (status: SwarmStatus) => !isTerminalSwarmStatus(status);
export const canDeleteSwarm = (status: SwarmStatus) => !canPauseSwarm(status);

interface SwarmPause {
  /** What its page says. */
  text: string;
  /** It can't go on by itself, however long it waits, and stands among what needs you. */
  needsPerson?: true;
  /** What lets it go on, besides “Resume”. Without any nobody is waited for. */
  endedBy?: 'budget' | 'directive' | 'place';
}

/** Why swarms pause. A new reason needs a row here, and whoever calls `pauseSwarm` with it. */
const SWARM_PAUSES = {
  budget: { text: 'The budget is used up. Raise it to let the swarm keep going.', endedBy: 'budget' },
  needs_input: {
    text: 'The swarm needs direction. Post a directive on the board — it resumes automatically.',
    needsPerson: true,
    endedBy: 'directive',
  },
  paused_by_user: { text: 'Paused. Running cycles finished; nothing new starts until you resume.' },
  needs_key: {
    text: "An agent this swarm uses isn't set up (missing key or sandbox). Fix it in Settings → API keys, then resume.",
    endedBy: 'place',
  },
  needs_place: {
    text: 'Paused while it had no place to run. It has one again: resume it.',
    needsPerson: true,
    endedBy: 'place',
  },
} satisfies Record<string, SwarmPause>;

export type SwarmPauseReason = keyof typeof SWARM_PAUSES;

/** What is known of a paused swarm's stop reason. */
export const swarmPause = (stopReason: string | null | undefined): SwarmPause | undefined =>
  (SWARM_PAUSES as Record<string, SwarmPause>)[stopReason ?? ''];

export const PAUSES_FOR_PEOPLE = Object.entries<SwarmPause>(SWARM_PAUSES).flatMap(([reason, { endedBy }]) =>
  endedBy ? reason : [],
);

export type SwarmEndReason = 'deadline' | 'max_cycles' | 'stopped_by_user' | 'completed';

export const SWARM_ROLES = [
  'orchestrator',
  'researcher',
  'critic',
  'ranker',
  'synthesizer',
  'verifier',
  'engineer',
  'integrator',
] as const;
export type SwarmRole = (typeof SWARM_ROLES)[number];

export const DEFAULT_SWARM_BUDGET_USD = 25;
export const DEFAULT_SWARM_MAX_WORKERS = 5;
export const MAX_SWARM_WORKERS = 8;
export const DEFAULT_SWARM_MAX_RUNNING = 3;
export const MAX_SWARM_RUNNING = 6;
export const MIN_SWARM_GOAL_LENGTH = 20;
export const MAX_SWARM_GOAL_LENGTH = 20_000;
export const MAX_SWARM_TITLE_LENGTH = 200;
/** Of a directive, a note, and whatever agents post. */
export const MAX_SWARM_TEXT_LENGTH = 8000;
export const MAX_SWARM_DEADLINE_HOURS = 365 * 24;

export interface Swarm {
  id: string;
  title: string;
  /** In the list only its beginning. */
  goal: string;
  status: SwarmStatus;
  phase?: 'research' | 'build';
  /** A `SwarmPauseReason` or `SwarmEndReason`; for a failed swarm a sentence. */
  stopReason?: string;
  /** Absent in the personal workspace. */
  orgId?: string;
  backend?: AgentBackendKind;
  modelId?: string;
  /** Absent in the cloud. */
  machineId?: string;
  machineName?: string;
  /** Absent for a swarm that only researches. */
  repoUrl?: string;
  /** Of the build. */
  prUrl?: string;
  cyclesDone: number;
  /** Absent until it is started. */
  deadlineAt?: number;
  /** Until then, while time stands still for the swarm. */
  timeLeftMs?: number;
  /** The time until then as people last set it. */
  deadlineHours?: number;
  creatorName?: string;
  /** Whom its agents run as, where that isn't the creator. */
  runnerName?: string;
  /** Its machine can't be reached right now; absent in the list. */
  isMachineAway?: boolean;
  /** Why it can't run where it is, until somebody chooses another place; absent in the list. */
  obstacle?: string;
  spentUsd: number;
  budgetUsd: number;
  tokensUsed?: number;
  approvalNote?: string;
  /** Beside the orchestrator. */
  maxWorkers: number;
  /** The orchestrator included. */
  maxRunning: number;
  /** Grows with every change of anything in its snapshot. */
  updatedAt: number;
  runningAgents?: number;
  totalAgents?: number;
}

export interface SwarmAgent {
  id: string;
  role: SwarmRole;
  /** Without the "@". */
  label: string;
  brief?: string;
  status: 'running' | 'idle' | 'error' | 'retired';
  backend: AgentBackendKind;
  modelId?: string;
  machineId?: string;
  machineName?: string;
  cycles: number;
  spentUsd: number;
  runStartedAt?: number;
  lastCycleAt?: number;
  lastError?: string;
  currentTaskId?: string;
  spawnedBy?: string;
  createdAt: number;
  cursorAgentId?: string;
}

export const SWARM_TASK_STATUSES = ['pending', 'claimed', 'done', 'failed', 'cancelled'] as const;
export type SwarmTaskStatus = (typeof SWARM_TASK_STATUSES)[number];

/** The ids of tasks, hypotheses and posts are short ("t3", "h1", "p12") and unique only within their swarm. */
export interface SwarmTask {
  id: string;
  kind: string;
  title: string;
  spec: string;
  priority: number;
  status: SwarmTaskStatus;
  blockedBy: string[];
  ownerAgentId?: string;
  roleHint?: SwarmRole;
  resultMd?: string;
  updatedAt: number;
}

export const SWARM_HYPOTHESIS_STATUSES = ['proposed', 'promoted', 'rejected'] as const;

export interface SwarmHypothesis {
  id: string;
  title: string;
  claimMd: string;
  evidenceMd?: string;
  authorAgentId: string;
  parentIds: string[];
  status: (typeof SWARM_HYPOTHESIS_STATUSES)[number];
  elo: number;
  wins: number;
  matches: number;
  critiques: number;
}

export const SWARM_VERDICTS = ['support', 'refute', 'needs_evidence'] as const;

export interface SwarmCritique {
  id: string;
  hypothesisId: string;
  authorAgentId: string;
  verdict: (typeof SWARM_VERDICTS)[number];
  /** From 0 to 10. */
  score: number;
  bodyMd: string;
}

export const SWARM_POST_KINDS = [
  'directive',
  'decision',
  'finding',
  'proposal',
  'critique',
  'question',
  'answer',
  'progress',
] as const;
type SwarmPostKind = (typeof SWARM_POST_KINDS)[number];

/** Beside these, each task has a thread "task:{id}". */
export const SWARM_CHANNELS = ['plan', 'findings', 'questions', 'decisions'] as const;

/** Never changes once it is posted. */
export interface SwarmPost {
  id: string;
  authorRole: SwarmRole | 'human' | 'system';
  authorLabel: string;
  kind: SwarmPostKind;
  channel: string;
  bodyMd: string;
  /** Ids of agents. */
  mentions: string[];
  refs: string[];
  createdAt: number;
}

export interface SwarmProgress {
  isProgressBeingMade: boolean;
  isInLoop: boolean;
  isRequestSatisfied: boolean;
  nextFocus: string;
  reason: string;
}

export interface SwarmLedger {
  /** 0 while nothing is written. */
  revision: number;
  planMd: string;
  factsMd: string;
  guessesMd: string;
  openQuestionsMd: string;
  progress: SwarmProgress | null;
  updatedAt: number;
}

export interface SwarmArtifact {
  id: string;
  /** May hold folders. */
  name: string;
  /** "report" is the swarm's report. */
  kind: string;
  /** In bytes. */
  size: number;
  agentId?: string;
  updatedAt: number;
}

export type SwarmArtifactContent = SwarmArtifact & { content: string };

export interface SwarmEvent {
  id: string;
  /** Words joined by underscores. */
  kind: string;
  message: string;
  agentId?: string;
  createdAt: number;
}

export interface SwarmSnapshot {
  swarm: Swarm;
  /** Oldest first, like tasks, hypotheses, critiques, posts and artifacts. */
  agents: SwarmAgent[];
  tasks: SwarmTask[];
  hypotheses: SwarmHypothesis[];
  critiques: SwarmCritique[];
  posts: SwarmPost[];
  ledger: SwarmLedger | null;
  artifacts: SwarmArtifact[];
  /** The newest 500, newest first. */
  events: SwarmEvent[];
  canEdit: boolean;
}

export interface SwarmAgentMessage {
  id: string;
  cycle: number;
  ts: number;
  /** "user" is the prompt that the cycle began with. */
  role: 'user' | 'assistant' | 'tool' | 'error';
  content: string;
  toolName?: string;
  /** Of a tool's call. */
  status?: 'running' | 'done' | 'error';
}

export interface SwarmTranscript {
  notesMd?: string;
  /** Oldest first. */
  messages: SwarmAgentMessage[];
}

export type SwarmAction = 'start' | 'pause' | 'resume' | 'stop' | 'approve' | 'reject';
export type SwarmExportScope = 'full' | 'artifacts';
