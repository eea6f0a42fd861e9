/*
 * Builds complete swarm records for tests from fixed defaults. Given fields are spread last, so
 * they win, and even an explicit undefined replaces a default. Times are constants, which keeps
 * results independent of the clock, and arrays are created anew in each call.
 */
import type {
  Swarm,
  SwarmAgent,
  SwarmHypothesis,
  SwarmPost,
  SwarmRole,
  SwarmSnapshot,
  SwarmTask,
} from '../../../../common/swarms';

export const swarm = (fields: Partial<Swarm> = {}): Swarm => ({
  id: 's1',
  title: 'Halve the latency',
  goal: 'Find out how to halve the latency of the payouts API.',
  status: 'researching',
  cyclesDone: 0,
  spentUsd: 0,
  budgetUsd: 25,
  maxWorkers: 5,
  maxRunning: 3,
  updatedAt: 1,
  ...fields,
});

/**
 * The id doubles as the label. A `createdAt` inside `fields` beats the positional one.
 */
export const agent = (id: string, role: SwarmRole, createdAt = 1, fields: Partial<SwarmAgent> = {}): SwarmAgent => ({
  id,
  role,
  label: id,
  status: 'idle',
  backend: 'claude-code',
  cycles: 0,
  spentUsd: 0,
  createdAt,
  ...fields,
});

/**
 * The title comes from the first argument, even if `fields` brings another id.
 */
export const task = (id: string, fields: Partial<SwarmTask> = {}): SwarmTask => ({
  id,
  kind: 'research',
  title: `Task ${id}`,
  spec: '',
  priority: 3,
  status: 'pending',
  blockedBy: [],
  updatedAt: 1,
  ...fields,
});

export const post = (id: string, fields: Partial<SwarmPost> = {}): SwarmPost => ({
  id,
  authorRole: 'researcher',
  authorLabel: 'scout',
  kind: 'finding',
  channel: 'findings',
  bodyMd: `Post ${id}`,
  mentions: [],
  refs: [],
  createdAt: 1,
  ...fields,
});

export const hypothesis = (id: string, fields: Partial<SwarmHypothesis> = {}): SwarmHypothesis => ({
  id,
  title: `Hypothesis ${id}`,
  claimMd: 'It helps.',
  authorAgentId: 'scout',
  parentIds: [],
  status: 'proposed',
  elo: 1200,
  wins: 0,
  matches: 0,
  critiques: 0,
  ...fields,
});

/**
 * The first argument changes the nested swarm, the second the lists around it; a `swarm` in
 * `lists` replaces the nested one whole.
 */
export const snapshot = (fields: Partial<Swarm> = {}, lists: Partial<SwarmSnapshot> = {}): SwarmSnapshot => ({
  swarm: swarm(fields),
  agents: [],
  tasks: [],
  hypotheses: [],
  critiques: [],
  posts: [],
  ledger: null,
  artifacts: [],
  events: [],
  canEdit: true,
  ...lists,
});
