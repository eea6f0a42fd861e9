import { expect, test } from 'vitest';
import type { SwarmRole } from '../../common/swarms';
import { dueTurns, nextStep, type SwarmState } from './schedule';
import type { TaskHead } from './task';
import type { WakeKind } from './wake';

const NOW = 1000;
const agent = (id: string, role: SwarmRole) => ({
  id,
  role,
  state: 'ready' as const,
  cycles: 0,
  retry_at: 0,
  taskless_cycles: 0,
});
const AGENTS = [
  agent('lead', 'orchestrator'),
  agent('a', 'researcher'),
  agent('b', 'researcher'),
  agent('c', 'critic'),
  agent('e', 'engineer'),
];

const task = (id: string, more: Partial<TaskHead> = {}): TaskHead => ({
  id,
  status: 'pending',
  priority: 3,
  role_hint: null,
  blocked_by: [],
  owner_id: null,
  ...more,
});
const wake = (agent_id: string, kind: WakeKind, from_agent_id: string | null = null) => ({
  agent_id,
  kind,
  from_agent_id,
});
const held = task('t1', { status: 'claimed', owner_id: 'b' });
const done = wake('lead', 'task_done');

test('as long as nobody knows what a role costs, no more begin than the budget may pay for', () => {
  const limits = { budget_usd: 5, max_running: 6, cycles_done: 1, held_at: null, time_allowed_ms: 10_000 };
  const warned = { warned_budget: null, warned_deadline: null };
  const swarm = { status: 'researching', phase: 'research', deadline_at: NOW + 9000, ...limits, ...warned } as const;
  const tasks = [task('t1'), task('t2')];
  const next = (spent_usd: number, busy: string[], cycles = 0) => {
    const agents = AGENTS.map((each) => ({ ...each, cycles }));
    return nextStep({ swarm: { ...swarm, spent_usd }, agents, tasks, wakes: [], busy, obstacle: null }, NOW).kind;
  };
  expect([next(0.1, []), next(0.1, ['c']), next(0.1, ['c', 'e'])]).toEqual(['start', 'start', 'rest']);
  expect(next(0.1, ['c', 'e'], 1)).toBe('start');
});

test.each<[string, Partial<SwarmState> & { phase?: 'build' }, string[]]>([
  ['nobody without a reason', { wakes: [done, done] }, []],
  ['the orchestrator after three finished tasks', { wakes: [done, done, done] }, ['lead']],
  [
    'the orchestrator, then who holds a task, then new tasks',
    { wakes: [wake('lead', 'news')], tasks: [task('t0'), held] },
    ['lead', 'b', 'a t0'],
  ],
  [
    'the lowest priority first, then the oldest',
    { tasks: [task('t1'), task('t2'), task('t3', { priority: 1 })] },
    ['a t3', 'b t1'],
  ],
  [
    'a task only for its role',
    { tasks: [task('t1', { role_hint: 'ranker' }), task('t2', { role_hint: 'critic' })] },
    ['c t2'],
  ],
  ['an engineer for a task without a role in the build', { phase: 'build', tasks: [task('t1')] }, ['e t1']],
  [
    'no task whose blocker isn’t done',
    { tasks: [task('t1', { status: 'cancelled' }), task('t2', { blocked_by: ['t1'] })] },
    [],
  ],
  [
    'a mentioned worker with the ready task, and no second for it',
    { wakes: [wake('b', 'mention', 'lead')], tasks: [task('t1')] },
    ['b t1'],
  ],
  ['not who waits for an answer', { wakes: [wake('lead', 'question', 'b')], tasks: [held] }, ['lead']],
  ['nobody twice', { wakes: [wake('lead', 'news')], tasks: [held], busy: ['lead', 'b'] }, []],
  [
    'the orchestrator only when the verifier has ended',
    { wakes: [wake('lead', 'verification', 'c')], busy: ['c'] },
    [],
  ],
  [
    'another worker than one that waits after a failure',
    { agents: AGENTS.with(1, { ...AGENTS[1]!, retry_at: NOW + 1 }), tasks: [task('t1')] },
    ['b t1'],
  ],
  [
    'also a worker whose wait was reckoned by a clock that was hours ahead',
    { agents: [agent('lead', 'orchestrator'), { ...AGENTS[1]!, retry_at: NOW + 3_600_000 }], tasks: [task('t1')] },
    ['a t1'],
  ],
  [
    'the worker that has run least',
    { agents: AGENTS.with(1, { ...AGENTS[1]!, cycles: 1 }), tasks: [task('t1')] },
    ['b t1'],
  ],
])('who is due: %s', (_, { phase = 'research', ...given }, expected) => {
  const state = { swarm: { phase }, agents: AGENTS, tasks: [], wakes: [], busy: [], ...given } as SwarmState;
  expect(dueTurns(state, NOW).turns.map(({ agentId, taskId }) => [agentId, taskId].join(' ').trim())).toEqual(expected);
});
