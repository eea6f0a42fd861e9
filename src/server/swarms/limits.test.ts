import { afterAll, afterEach, beforeAll, expect, test, vi } from 'vitest';
import type { UserNotification } from '../../common/workspaces';
import { openJobsOf, updateJob } from '../jobs/job';
import { wakeJobs } from '../jobs/wake';
import { runById } from '../runs/run';
import { runPatience } from '../runs/watch-runs';
import { playAgents } from '../testing/room';
import { NO_TOKENS, type SwarmWorld, startSwarmWorld, type TestSwarm } from '../testing/swarms';
import { changeSwarm } from './engine';
import { awaitApproval } from './status';
import { swarmById, updateSwarm } from './swarm';

const [SECOND, MINUTE, HOUR] = [1000, 60_000, 3_600_000];

let world: SwarmWorld;
beforeAll(async () => {
  world = await startSwarmWorld();
});
afterEach(() => world.stopAll());
afterAll(() => world.close());

/** A swarm whose orchestrator has spawned researchers, with a task for each, and has ended its first cycle. */
async function withWorkers(labels: string[], more: object = {}, costUsd = 0.1) {
  const swarm = await world.swarm(more);
  const lead = await swarm.next();
  for (const label of labels) {
    await lead.spawn('researcher', label);
    await lead.task(`For ${label}`);
  }
  await lead.end({ costUsd });
  return swarm;
}

async function noticesOf({ id }: TestSwarm): Promise<string[]> {
  const { items } = (await world.owner.call<{ items: UserNotification[] }>('GET', '/notifications')).body;
  return items
    .filter(({ href }) => href === `/swarms/${id}`)
    .map(({ kind, readAt }) => `${kind}${readAt ? ' (read)' : ''}`);
}

/** Nobody starts a moment before the wait is over. */
async function waitOut(swarm: TestSwarm, ms: number): Promise<void> {
  world.pass(ms - 1);
  expect(await swarm.busy()).toEqual([]);
  world.pass(1);
}

test('the budget warns once, holds back what it can’t pay for, pauses, and goes on when raised', async () => {
  const swarm = await withWorkers(['a', 'b'], { budgetUsd: 10 }, 1);
  const [a, b] = [await swarm.next('a'), await swarm.next('b')];
  await a.complete({ costUsd: 7 });
  // At $4 a cycle, the one that runs may well use up the rest.
  expect(await swarm.busy()).toEqual(['b']);
  await b.complete({ costUsd: 1 });
  const lead = await swarm.next();
  expect(lead.prompt).toContain('$8.00 of the budget of $10.00 is spent. Wrap up');
  await lead.end({ costUsd: 1 });
  expect(await swarm.standing()).toBe('paused: budget');
  expect([await swarm.events('budget_warning'), await swarm.events('limit_budget')]).toMatchObject([[{}], [{}]]);
  expect(await noticesOf(swarm)).toEqual(['review']);

  expect(await swarm.act('resume')).toEqual({ status: 409, body: { error: expect.stringContaining('Raise it') } });
  expect((await swarm.patch({ budgetUsd: 20 })).body.swarm).toMatchObject({ status: 'researching', spentUsd: 10 });
  expect(await noticesOf(swarm)).toEqual(['review (read)']);
  await (await swarm.next()).end({ costUsd: 6 });
  expect(await swarm.events('budget_warning')).toHaveLength(2);
});

test('a cycle always costs: by its tokens without a cost, by its characters without tokens', async () => {
  const swarm = await world.swarm();
  await (await swarm.next()).end({ inputTokens: 1e6, cacheReadTokens: 1e6, outputTokens: 1e5 });
  expect((await swarm.read()).swarm).toMatchObject({ spentUsd: 4.8, tokensUsed: 2_100_000 });
  const second = await swarm.next();
  await second.fail('Boom');
  const { spentUsd, tokensUsed } = (await swarm.read()).swarm;
  expect(tokensUsed! - 2_100_000).toBe(Math.ceil((second.prompt.length + 'Boom'.length) / 4));
  expect(spentUsd).toBeCloseTo(4.8 + (second.prompt.length / 4) * 3e-6, 4);
});

test('a cycle that is cut off costs what its tool had told by then', async () => {
  const swarm = await world.swarm({ budgetUsd: 2 });
  const lead = await swarm.next();
  const call = { kind: 'tool_start', name: 'Bash', detail: 'make' } as const;
  const usage = (costUsd: number) => ({ ...NO_TOKENS, costUsd });
  world.machine.say(
    lead.run,
    { ...call, callId: '1', usage: usage(1) },
    { ...call, callId: '2', usage: usage(3) },
    // Some tools don't tell each time.
    { ...call, callId: '3' },
  );
  const { ctx } = world.server;
  await vi.waitUntil(() => runById(ctx.db, lead.run.runId!)!.usage?.includes('3'));
  updateJob(ctx.db, openJobsOf(ctx.db, swarm.id)[0]!.id, { deadline_at: 1 });
  wakeJobs(ctx);
  await expect.poll(swarm.standing).toBe('paused: budget');
  expect((await swarm.read()).swarm).toMatchObject({ spentUsd: 3, cyclesDone: 1 });
});

test('a swarm doesn’t end while its pull request conflicts with what others have merged', async () => {
  const { github, server } = world;
  const repository = 'team/clash';
  const swarm = await world.swarm({ repoUrl: github.createRepository(repository, { a: 'a' }) });
  const lead = await swarm.next();
  const head = `nuvra/swarm-${swarm.id.slice(-8)}`;
  github.commitFiles(repository, head, { a: 'ours' });
  const pull = { repository, number: 1, author: 'team', head, base: 'main', title: 'Cache', body: '' };
  github.pulls.push({ ...pull, state: 'open' });
  const pr_url = `https://github.com/${repository}/pull/1`;
  updateSwarm(server.ctx.db, swarm.id, { status: 'building', phase: 'build', head: 1, pr_url });
  const gates = () => lead.refused('declare_done', { summaryMd: 'Over.' });
  expect(await gates()).not.toContain('conflicts with main');
  github.commitFiles(repository, 'main', { a: 'theirs' });
  expect(await gates()).toContain('The pull request conflicts with main');
  github.commitFiles(repository, 'main', { a: 'a' });
  expect(await gates()).not.toContain('conflicts with main');
});

test('the deadline warns at nine tenths, can be moved, and ends a swarm with its running cycle', async () => {
  const swarm = await withWorkers(['a']);
  const a = await swarm.next('a');
  world.pass(9 * HOUR - 1);
  expect(await swarm.busy()).toEqual(['a']);
  world.pass(1);
  const lead = await swarm.next();
  expect(lead.prompt).toContain('Nine tenths of the time');
  await lead.end();
  await swarm.patch({ deadlineHours: 2 });
  world.pass(2 * HOUR - 1);
  expect(await swarm.busy()).toContain('a');
  world.pass(1);
  expect(await swarm.standing()).toBe('stopped: deadline');
  expect(await swarm.events('limit_deadline')).toHaveLength(1);
  expect(a.isOver()).toBe(true);
  expect(await noticesOf(swarm)).toEqual(['run_finished']);
});

test('over a weekend the deadline stands still for whoever has to decide, and only time at work counts', async () => {
  const swarm = await withWorkers(['a']);
  const a = await swarm.next('a');
  const WEEKEND = 60 * HOUR;
  const deadline = async () => (await swarm.read()).swarm.deadlineAt!;
  const friday = await deadline();
  world.pass(HOUR);
  await swarm.act('pause');
  world.pass(WEEKEND);
  expect([await swarm.standing(), a.isOver()]).toEqual(['paused: paused_by_user', false]);
  expect((await swarm.read()).swarm.timeLeftMs).toBe(9 * HOUR);
  // The server's computer slept too, and has only just woken up.
  const { db } = world.server.ctx;
  updateSwarm(db, swarm.id, { seen_at: Date.now() - WEEKEND });
  await swarm.act('resume');
  expect(await deadline()).toBe(friday + WEEKEND);

  // Paused while it waits for approval, it still waits for that afterwards.
  changeSwarm(world.server.ctx, swarm.id, () => awaitApproval(world.server.ctx, swarmById(db, swarm.id)!, 'Build it?'));
  world.pass(WEEKEND);
  await swarm.act('pause');
  world.pass(WEEKEND);
  await swarm.act('resume');
  expect(await swarm.standing()).toBe('awaiting_approval');
  world.pass(WEEKEND);
  await swarm.act('approve', { note: '' });
  expect([await swarm.standing(), await deadline()]).toEqual(['building', friday + 4 * WEEKEND]);

  // Only a person can end it then.
  await swarm.act('pause');
  await swarm.patch({ deadlineHours: 0 });
  expect(await swarm.standing()).toBe('stopped: deadline');
});

test('the deadline stands still also while the swarm’s machine is away, and doesn’t cost what was found', async () => {
  const laptop = await world.connect(world.owner, 'closed');
  const swarm = await world.swarm({}, world.owner, laptop);
  const { run } = await swarm.next();
  const deadline = async () => (await swarm.read()).swarm.deadlineAt!;
  const friday = await deadline();
  world.pass(9 * HOUR - 1);
  laptop.socket.io.engine.close();
  const held = () => swarmById(world.server.ctx.db, swarm.id)!.held_at;
  await vi.waitUntil(() => held() !== null);
  world.pass(60 * HOUR);
  expect(await swarm.standing()).toBe('planning');
  const back = await playAgents(world.owner, 'closed', { activeRuns: [run] });
  await vi.waitUntil(() => held() === null);
  expect(await deadline()).toBe(friday + 60 * HOUR);
  back.say(run, { kind: 'done', result: 'Done.' });
  world.pass(HOUR + 1);
  expect(await swarm.standing()).toBe('stopped: deadline');
});

test('the deadline stands still also while the server is off', async () => {
  const swarm = await withWorkers(['a']);
  const friday = (await swarm.read()).swarm.deadlineAt!;
  updateSwarm(world.server.ctx.db, swarm.id, { seen_at: Date.now() - 60 * HOUR });
  world.pass(60 * HOUR);
  expect(await swarm.standing()).toBe('researching');
  const monday = (await swarm.read()).swarm.deadlineAt!;
  expect((monday - friday) / HOUR).toBeCloseTo(60, 0);
  world.pass(11 * HOUR);
  expect(await swarm.standing()).toBe('stopped: deadline');
});

test('no cycle starts beyond the 500th, and that one ends the swarm', async () => {
  const swarm = await world.swarm();
  const lead = await swarm.next();
  updateSwarm(world.server.ctx.db, swarm.id, { cycles_done: 498 });
  for (const label of ['a', 'b']) {
    await lead.spawn('researcher', label);
    await lead.task(`For ${label}`);
  }
  await lead.end();
  expect(await swarm.busy()).toEqual(['a']);
  await (await swarm.next('a')).complete();
  expect((await swarm.read()).swarm).toMatchObject({ status: 'stopped', stopReason: 'max_cycles', cyclesDone: 500 });
  expect(await swarm.events('limit_max_cycles')).toHaveLength(1);
});

test('an orchestrator that gets nowhere is told so, then the swarm asks a person, whose directive resumes it', async () => {
  const swarm = await world.swarm();
  const prompts: string[] = [];
  for (let count = 0; count < 4; count++) {
    const lead = await swarm.next();
    prompts.push(lead.prompt);
    await lead.end();
  }
  expect(prompts.map((prompt) => prompt.includes('Write another plan'))).toEqual([false, false, true, true]);
  expect(await swarm.events('stall')).toHaveLength(1);
  expect(await swarm.standing()).toBe('paused: needs_input');
  const bodyMd = expect.stringContaining('What keeps it from ending:\n- There is no report');
  expect((await swarm.read()).posts).toMatchObject([{ authorRole: 'system', channel: 'questions', bodyMd }]);

  await swarm.direct('Look at the cache.');
  const lead = await swarm.next();
  expect(lead.prompt).toContain('directive in #plan by Owner (a person)\n> Look at the cache.');
  expect(lead.prompt).not.toContain('Write another plan');
});

test('its own check counts as a stall while others work', async () => {
  const swarm = await withWorkers(['a']);
  const a = await swarm.next('a');
  const progress = {
    isProgressBeingMade: true,
    isInLoop: true,
    isRequestSatisfied: false,
    nextFocus: 'x',
    reason: 'Round and round.',
  };
  for (const count of [1, 2]) {
    await a.post(`@orchestrator look, ${count}`);
    const lead = await swarm.next();
    await lead.call('update_ledger', { progress });
    await lead.end();
  }
  expect(await swarm.events('stall')).toMatchObject([{ message: expect.stringContaining('Round and round.') }]);
});

test('workers that only wake each other come to rest, until a person or a task wakes them', async () => {
  const swarm = await world.swarm();
  const lead = await swarm.next();
  for (const label of ['a', 'b']) await lead.spawn('researcher', label);
  await lead.post('@a begin');
  for (const [label, other] of ['ab', 'ba', 'ab', 'ba', 'ab', 'ba']) {
    const worker = await swarm.next(label);
    await worker.post(`@${other} your turn`);
    await worker.end();
  }
  expect(await swarm.busy()).toEqual(['orchestrator']);
  await lead.task('Real work');
  expect((await swarm.next('a')).prompt).toContain('@b mentioned you');
  await swarm.direct('@b, you too');
  await swarm.next('b');
});

test('a silent worker fails three times with growing waits, loses its task, and is revived by a mention', async () => {
  const swarm = await withWorkers(['a']);
  const silently = [
    { kind: 'assistant_final', text: 'I found it, @orchestrator.' },
    { kind: 'done', result: '' },
  ] as const;
  await (await swarm.next('a')).finish(...silently);
  expect(await swarm.events('no_board_contact')).toHaveLength(1);
  expect((await swarm.read()).posts).toMatchObject([{ authorLabel: 'a', kind: 'progress', bodyMd: silently[0].text }]);
  await waitOut(swarm, 30 * SECOND);

  const second = await swarm.next('a');
  expect(second.prompt).toContain('without one call of a plove_swarm tool');
  await second.post('Half of it');
  await second.fail('Out of memory');
  await waitOut(swarm, 2 * MINUTE);

  const third = await swarm.next('a');
  expect(third.prompt).toMatch(/It failed: Out of memory[\s\S]*board_post: Posted p2 in #findings: “Half of it”/);
  expect(await third.post('Half of it')).toContain('nothing was added');
  await third.fail('Out of memory');
  const { agents, tasks, posts } = await swarm.read();
  expect(agents[1]).toMatchObject({ status: 'error', lastError: 'Out of memory', cycles: 3 });
  expect([tasks[0]!.status, posts.length]).toEqual(['pending', 2]);
  expect([await swarm.events('cycle_failed'), await swarm.events('agent_error')]).toMatchObject([[{}, {}], [{}]]);

  const lead = await swarm.next();
  expect(lead.prompt).toContain('@a failed 3 times in a row: Out of memory Its task t1 is pending again.');
  await lead.post('@a try again');
  expect((await swarm.next('a')).taskId).toBe('t1');
});

test.each([
  ['has worked before', 'paused: needs_input', 'review'],
  ['never worked', 'failed: The orchestrator couldn’t run: Boom', 'run_failed'],
])('three failures of an orchestrator that %s', async (past, standing, notice) => {
  const swarm = await world.swarm();
  if (past === 'has worked before') await (await swarm.next()).end();
  for (let count = 0; count < 3; count++) {
    await (await swarm.next()).fail('Boom');
    world.pass(2 * MINUTE);
  }
  expect(await swarm.standing()).toBe(standing);
  expect(await noticesOf(swarm)).toEqual([notice]);
  if (past === 'never worked') return;
  expect((await swarm.read()).posts.at(-1)!.bodyMd).toContain('Boom');
  await swarm.act('resume');
  await swarm.next();
});

test('a rate limit is waited out, doubling up to ten minutes, and neither costs nor counts', async () => {
  const swarm = await world.swarm();
  for (const seconds of [30, 60, 120, 240, 480, 600, 600]) {
    await (await swarm.next()).fail('API Error: Request rejected (429) · slow down');
    expect((await swarm.read()).agents[0]!.lastError).toContain('slow down');
    await waitOut(swarm, seconds * SECOND);
  }
  const lead = await swarm.next();
  expect([lead.cycle, lead.prompt.includes('just started')]).toEqual([1, true]);
  expect((await swarm.read()).swarm).toMatchObject({ spentUsd: 0, cyclesDone: 0 });
  expect([await swarm.events('capacity_backoff'), await swarm.events('cycle_failed')]).toMatchObject([[{}], []]);

  await lead.post('Begun');
  await lead.fail('429 Too Many Requests');
  expect((await swarm.read()).swarm.cyclesDone).toBe(1);
});

test('an agent that isn’t set up pauses the swarm: a refused key, or none on the server', async () => {
  const swarm = await world.swarm();
  await (await swarm.next()).fail('Invalid API key · Fix external API key');
  expect((await swarm.read()).swarm).toMatchObject({ stopReason: 'needs_key', cyclesDone: 0 });
  await swarm.act('resume');
  await swarm.next();

  const hosted = await world.swarm({ machineId: null, backend: 'cursor' });
  await vi.waitFor(async () => expect(await hosted.standing()).toBe('paused: needs_key'));
});

test('a task that its owner leaves open three times fails, and the orchestrator hears what it blocks', async () => {
  const swarm = await world.swarm();
  const first = await swarm.next();
  await first.spawn('researcher', 'a');
  await first.task('Hard');
  await first.task('After it', { blockedBy: ['t1'] });
  await first.end();
  for (let count = 0; count < 3; count++) await (await swarm.next('a')).end();
  expect((await swarm.read()).tasks.map(({ status }) => status)).toEqual(['failed', 'pending']);
  expect((await swarm.next()).prompt).toContain('Task t1 failed. Its title: “Hard”. It still blocks t2');
});

test('a pause lets a running cycle finish but change no status; a stop aborts it', async () => {
  const swarm = await world.swarm();
  const lead = await swarm.next();
  await swarm.act('pause');
  await lead.spawn('researcher', 'a');
  await lead.task('Work');
  await lead.call('request_human', { question: 'Which one?' });
  expect(await lead.refused('declare_done', { summaryMd: 'Over.' })).toContain('is paused');
  await lead.end();
  expect([await swarm.standing(), await swarm.busy()]).toEqual(['paused: paused_by_user', []]);

  await swarm.act('resume');
  const a = await swarm.next('a');
  expect(await swarm.standing()).toBe('researching');
  const { swarm: stopped } = (await swarm.act('stop')).body;
  expect(stopped).toMatchObject({ stopReason: 'stopped_by_user', runningAgents: 0, cyclesDone: 2 });
  expect(stopped.spentUsd).toBeGreaterThan(0.1);
  await vi.waitFor(() => expect(world.machine.aborts).toContainEqual({ roomId: swarm.id, agentId: a.run.agentId }));
  await expect(a.post('Too late')).rejects.toThrow('401');
});

test('an offline machine is no failure, a pause calls the waiting cycle off, and a removed machine pauses the swarm', async () => {
  const machine = await world.connect(world.owner, 'desktop');
  const swarm = await world.swarm({ autoStart: false }, world.owner, machine);
  machine.socket.disconnect();
  await vi.waitUntil(async () =>
    (await world.owner.call('GET', '/machines')).body.machines.some(({ online }: { online: boolean }) => !online),
  );
  await swarm.act('start');
  await vi.waitFor(async () =>
    expect(await swarm.events('capacity_backoff')).toMatchObject([{ message: expect.stringContaining('offline') }]),
  );
  expect((await swarm.read()).swarm.isMachineAway).toBe(false);
  runPatience(world.server.ctx).quietMs = -1;
  expect((await swarm.read()).swarm.isMachineAway).toBe(true);
  await swarm.act('pause');
  expect([await swarm.busy(), (await swarm.read()).swarm.cyclesDone]).toEqual([[], 0]);
  await swarm.act('resume');
  expect(await swarm.busy()).toEqual(['orchestrator']);

  await world.owner.call('DELETE', '/machines/desktop');
  await vi.waitFor(async () => expect(await swarm.standing()).toBe('paused: needs_place'));
});

test('an end that the machine tells twice is counted once', async () => {
  const swarm = await world.swarm();
  const lead = await swarm.next();
  await lead.end({ costUsd: 2 });
  world.machine.say(lead.run, { kind: 'done', result: '', usage: { ...NO_TOKENS, costUsd: 2 } });
  await (await swarm.next()).end({ costUsd: 1 });
  expect((await swarm.read()).swarm).toMatchObject({ spentUsd: 3, cyclesDone: 2 });
});
