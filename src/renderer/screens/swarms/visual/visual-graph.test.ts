import { expect, test } from 'vitest';
import type { SwarmAgent, SwarmTask } from '../../../../common/swarms';
import { agent, task } from '../testing/swarm-records';
import { buildSwarmVisualGraph, workPositions } from './visual-graph';

const TEAM = [
  agent('r3', 'researcher', 30, { spawnedBy: 'critic' }),
  agent('r2', 'researcher', 20, { spawnedBy: 'lead', status: 'retired' }),
  agent('r1', 'researcher', 20, { spawnedBy: 'lead', status: 'running' }),
  agent('critic', 'critic', 40, { spawnedBy: 'r2', status: 'error' }),
  agent('lead', 'orchestrator', 10, { status: 'retired' }),
];

type View = { asOf?: number; includeRetired?: boolean };
const graphOf = (agents: SwarmAgent[], tasks: SwarmTask[] = [], view: View = {}) =>
  buildSwarmVisualGraph({ agents, tasks, includeRetired: true, asOf: null, ...view });
const ids = (items: { id: string }[]) => items.map(({ id }) => id).join(' ');
const rounded = (values: number[]) => values.map((value) => Number(value.toFixed(3)));

test('agents stand in a zig-zag on their role’s floor, in the order in which they joined', () => {
  const { agents } = graphOf(TEAM);
  expect(
    agents.map(({ id, visualStatus, scale, position }) => [id, visualStatus, scale, ...rounded(position)]),
  ).toEqual([
    ['lead', 'dead', 1.45, 0, 5.2, -3.1],
    ['r1', 'working', 1, -5.15, 3.35, -0.7],
    ['r2', 'dead', 1, -3.6, 3.35, -0.38],
    ['r3', 'idle', 1, -2.05, 3.35, -0.7],
    ['critic', 'error', 1, 0.15, 2.15, 0.55],
  ]);
});

test('during a replay nobody moves, and a floor widens as its agents join', () => {
  const floors = (asOf: number) =>
    graphOf(TEAM, [], { asOf }).floors.map(({ label, center, width, depth }) => [
      label,
      ...rounded([...center, width, depth]),
    ]);
  const top = ['Orchestrator', 0, 5.18, -3.1, 3.2, 2.6];
  expect(floors(10)).toEqual([top]);
  expect(floors(20)).toEqual([top, ['Research', -4.375, 3.33, -0.54, 4.05, 2.42]]);
  expect(floors(30)).toEqual([top, ['Research', -3.6, 3.33, -0.54, 5.6, 2.42]]);
});

test.each<[string, SwarmAgent[], View, string]>([
  ['everybody', TEAM, {}, 'spawn:lead:r1 spawn:lead:r2 spawn:critic:r3 spawn:r2:critic'],
  ['a parent that joined later', TEAM, { asOf: 30 }, 'spawn:lead:r1 spawn:lead:r2 spawn:lead:r3'],
  ['a retired parent', TEAM, { includeRetired: false }, 'spawn:lead:r1 spawn:critic:r3 spawn:lead:critic'],
  ['no orchestrator', TEAM.slice(0, 4), {}, 'spawn:critic:r3 spawn:r2:critic'],
  ['a time before all', TEAM, { asOf: 5 }, ''],
])('spawn edges with %s', (_, agents, view, edges) => expect(ids(graphOf(agents, [], view).edges)).toBe(edges));

test.each<[string, Partial<SwarmTask>, string[], string, string]>([
  ['claimed and current', { status: 'claimed', ownerAgentId: 'a' }, ['a'], 't', 'work:a:t'],
  ['current for two', {}, ['a', 'b'], 't', 'work:a:t work:b:t'],
  ['done', { status: 'done', ownerAgentId: 'b' }, [], 't', 'work:b:t'],
  ['failed', { status: 'failed', ownerAgentId: 'a' }, [], 't', ''],
  ['cancelled', { status: 'cancelled', ownerAgentId: 'a' }, ['a'], '', ''],
  ['of somebody unseen', { status: 'claimed', ownerAgentId: 'gone' }, [], '', ''],
  ['of somebody unseen, and current', { status: 'claimed', ownerAgentId: 'gone' }, ['b'], 't', 'work:b:t'],
])('a task that is %s', (_, fields, currentFor, chips, edges) => {
  const agents = ['a', 'b'].map((id) =>
    agent(id, 'critic', 1, { currentTaskId: currentFor.includes(id) ? 't' : 'lost' }),
  );
  const graph = graphOf(agents, [task('t', fields)]);
  expect([ids(graph.work), ids(graph.edges)]).toEqual([chips, edges]);
});

test('the board holds twelve chips: claimed, then current, then the latest', () => {
  const tasks = Array.from({ length: 15 }, (_, n) =>
    task(`t${n}`, { ownerAgentId: 'a', updatedAt: n, status: n < 2 ? 'claimed' : 'done' }),
  );
  const graph = graphOf([agent('a', 'critic', 1, { currentTaskId: 't2' })], tasks);
  expect(ids(graph.work)).toBe('t1 t0 t2 t14 t13 t12 t11 t10 t9 t8 t7 t6');
  expect(graph.agents[0]!.taskTitle).toBe('Task t2');
  expect(graphOf([agent('a', 'critic')], tasks).agents[0]!.taskTitle).toBe('Task t0');
});

test.each([
  [0, undefined, undefined],
  [1, [0, -2.35, 4.35], [0, -2.35, 4.35]],
  [5, [-2.775, -2.35, 3.775], [-2.775, -2.35, 4.925]],
  [12, [-2.775, -2.35, 3.2], [2.775, -2.35, 5.5]],
])('%d chips lie around the board’s centre', (count, first, last) => {
  const slots = workPositions(count).map(rounded);
  expect([slots[0], slots.at(-1)]).toEqual([first, last]);
});
