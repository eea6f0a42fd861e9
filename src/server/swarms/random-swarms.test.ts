import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { isActiveSwarmStatus, SWARM_ROLES, type SwarmSnapshot } from '../../common/swarms';
import { type Dice, diceOf } from '../testing/dice';
import { NO_TOKENS, type PlayedCycle, type SwarmWorld, startSwarmWorld } from '../testing/swarms';
import { agentById } from './agent';
import { openCyclesOf } from './cycle';

const SWARMS = 50;
const MAX_MOVES = 600;

let world: SwarmWorld;
let repoUrl: string;
beforeAll(async () => {
  world = await startSwarmWorld();
  repoUrl = world.github.createRepository('team/shop', { 'a.txt': 'a\n' });
  vi.spyOn(console, 'error');
});
afterAll(() => world.close());

type Call = [tool: string, args: object];

/** Any role tries any tool, with ids that may not exist. */
function wildCall({ below, pick, chance }: Dice): Call {
  const [taskId, hypothesisId, label] = [`t${1 + below(4)}`, `h${1 + below(2)}`, `w${below(4)}`];
  const text = `Word ${below(1000)} for @${pick([label, 'orchestrator', 'nobody'])}`;
  const role = pick(SWARM_ROLES.slice(1));
  return pick<Call>([
    ['board_post', { channel: 'findings', kind: 'finding', bodyMd: text }],
    [pick(['ask_orchestrator', 'request_human']), { question: text }],
    ['task_claim', { taskId }],
    ['task_complete', { taskId, resultMd: text, failed: chance(30) }],
    ['create_task', { title: text, spec: text, kind: 'work', roleHint: role, blockedBy: chance(30) ? [taskId] : [] }],
    [
      'update_task',
      chance(70) ? { taskId, status: pick(['pending', 'cancelled']) } : { taskId, blockedBy: [`t${1 + below(4)}`] },
    ],
    ['spawn_worker', { role, label, brief: text }],
    ['retire_worker', { label }],
    ['hypothesis_propose', { title: text, claimMd: text }],
    ['hypothesis_critique', { hypothesisId, verdict: 'refute', score: 1, bodyMd: text }],
    ['set_hypothesis_status', { hypothesisId, status: pick(['promoted', 'rejected']), reasonMd: text }],
    ['record_match', { winnerId: 'h1', loserId: 'h2', reasonMd: text }],
    ['artifact_put', { name: 'report.md', kind: 'report', content: text }],
    ['verify_result', { passed: chance(50), reasonMd: text }],
    [pick(['declare_done', 'request_phase_change']), { summaryMd: text }],
  ]);
}

/** Calls that bring a swarm near its end, without which the gates would never be tried in earnest. Null ends the cycle. */
function usefulCall(dice: Dice, { role, run }: PlayedCycle, { agents, tasks, artifacts }: SwarmSnapshot): Call | null {
  const text = `Step ${dice.below(1000)}`;
  const open = tasks.filter(({ status }) => status === 'pending' || status === 'claimed');
  if (role !== 'orchestrator') {
    const held = open.find(({ ownerAgentId }) => ownerAgentId === run.agentId);
    if (!held) return null;
    if (role === 'synthesizer' && dice.chance(65)) return ['artifact_put', { name: 'report.md', content: text }];
    if (role === 'verifier' && dice.chance(65)) return ['verify_result', { passed: dice.chance(85), reasonMd: text }];
    return ['task_complete', { taskId: held.id, resultMd: text }];
  }
  const needed = artifacts.length > 0 ? 'verifier' : 'synthesizer';
  if (dice.chance(30)) return [dice.pick(['declare_done', 'request_phase_change']), { summaryMd: text }];
  if (!agents.some((agent) => agent.role === needed && agent.status !== 'retired')) {
    return ['spawn_worker', { role: needed, label: `w${agents.length}`, brief: text }];
  }
  if (open.length === 0) return ['create_task', { title: text, spec: text, kind: 'work', roleHint: needed }];
  return open[0]!.status === 'pending' ? ['update_task', { taskId: open[0]!.id, status: 'cancelled' }] : null;
}

async function endAtRandom({ below, pick, chance }: Dice, cycle: PlayedCycle): Promise<void> {
  if (chance(85))
    await cycle.finish({ kind: 'done', result: 'Bye.', usage: { ...NO_TOKENS, costUsd: (1 + below(3)) / 4 } });
  else await cycle.fail(pick(['Boom', 'Boom', '429 Too Many Requests', 'Invalid API key']));
}

function expectGatesPassed(
  { tasks, hypotheses }: SwarmSnapshot,
  report: string | undefined,
  verified: string | undefined,
): void {
  expect(tasks.filter(({ status }) => status === 'pending' || status === 'claimed')).toEqual([]);
  expect(hypotheses.filter(({ status, critiques }) => status === 'promoted' && critiques === 0)).toEqual([]);
  expect(report).toBeDefined();
  expect(verified).toBe(report);
}

/** Answers how the swarm came to rest. */
async function playAtRandom(seed: number): Promise<string> {
  const { db } = world.server.ctx;
  const dice = diceOf(seed);
  const limits = {
    budgetUsd: 2 + dice.below(5),
    maxWorkers: 2 + dice.below(2),
    maxRunning: 1 + dice.below(3),
    deadlineHours: dice.pick([0.05, 5, 5, 5, 5]),
  };
  const swarm = await world.swarm({ ...limits, ...(dice.chance(30) && { repoUrl }) });
  /** By job, each with the report as it stood when the cycle began. */
  const cycles = new Map<string, { cycle: PlayedCycle; saw: string | undefined }>();
  let report: string | undefined;
  let verified: string | undefined;
  let status = 'planning';
  let resumes = 2;

  for (let move = 0; move < MAX_MOVES; move++) {
    const open = openCyclesOf(db, swarm.id);
    const started = open.filter(({ id }) => !cycles.has(id));
    for (const { id, agent_id } of started)
      cycles.set(id, { cycle: await swarm.next(agentById(db, agent_id)!.label), saw: report });
    const now = await swarm.read();
    const isActive = isActiveSwarmStatus(now.swarm.status);
    if (started.length > 0) expect([isActive, now.swarm.spentUsd < limits.budgetUsd]).toEqual([true, true]);
    expect(open.length).toBeLessThanOrEqual(limits.maxRunning);
    const workers = now.agents.slice(1).filter((agent) => agent.status !== 'retired');
    expect(workers.length).toBeLessThanOrEqual(limits.maxWorkers);
    expect(workers.filter(({ role }) => role === 'engineer' || role === 'integrator')).toEqual([]);
    const owners = now.tasks.filter((task) => task.status === 'claimed').map(({ ownerAgentId }) => ownerAgentId);
    expect(workers.filter(({ id }) => owners.includes(id))).toHaveLength(owners.length);
    if (now.swarm.status !== status && /done|awaiting/.test(now.swarm.status)) expectGatesPassed(now, report, verified);
    status = now.swarm.status;

    if (open.length === 0) {
      if (now.swarm.stopReason?.startsWith('needs') && resumes-- > 0 && (await swarm.act('resume')).status === 200)
        continue;
      if (!isActive) return now.swarm.stopReason ?? status;
      // Only a wait after a failure leaves a running swarm without a cycle.
      world.pass(10 * 60_000);
      if ((await swarm.busy()).length === 0) expect(await swarm.standing()).toBe('stopped: deadline');
      continue;
    }
    const { cycle, saw } = cycles.get(dice.pick(open).id)!;
    const call = dice.chance(12) ? null : dice.chance(40) ? wildCall(dice) : usefulCall(dice, cycle, now);
    if (!call) {
      await endAtRandom(dice, cycle);
    } else if (!(await cycle.attempt(...call)).isError) {
      const { content, passed } = call[1] as { content?: string; passed?: boolean };
      report = content ?? report;
      if (call[0] === 'verify_result') verified = passed ? saw : undefined;
    }
  }
  throw new Error('The swarm didn’t come to rest.');
}

test('agents that call tools at random break no limit, pass no closed gate, and come to rest', {
  timeout: 600_000,
}, async () => {
  const rests = new Set<string>();
  for (let seed = 1; seed <= SWARMS; seed++) {
    rests.add(await playAtRandom(seed).catch((cause) => Promise.reject(new Error(`With the seed ${seed}`, { cause }))));
    await world.stopAll();
  }
  expect([...rests]).toEqual(expect.arrayContaining(['completed', 'budget', 'deadline']));
  expect(console.error).not.toHaveBeenCalled();
});
