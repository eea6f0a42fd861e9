import { existsSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import type { Issue } from '../../common/issues';
import { returnPatience } from '../machines/link';
import { runPatience } from '../runs/watch-runs';
import { type DeliveryWorld, startDeliveryWorld } from '../testing/deliveries';
import { startTestMachine, type TestMachine } from '../testing/machine';
import { jobPatience } from './wake';

let world: DeliveryWorld;
let laptop: TestMachine;
beforeAll(async () => {
  world = await startDeliveryWorld();
  laptop = world.desk;
});
afterAll(async () => {
  await laptop.stop();
  await world.close();
});
beforeEach(() => {
  const { ctx } = world.server;
  returnPatience(ctx).ms = 0;
  runPatience(ctx).quietMs = 0;
  // Whoever counted the time for which the machine is away would give up at once.
  jobPatience(ctx).deliveryMs = 0;
});

const back = async () => {
  laptop = await startTestMachine(world.server, world.owner);
};

/** An issue whose agent has ended well, and whose machine goes away in the middle of the push. */
async function cutOff(person = world.owner): Promise<{ issue: Issue; repository: string; runs: () => number }> {
  const repository = world.repository();
  const bare = world.github.barePath(repository);
  const [hook, pushing, broken] = [join(bare, 'hooks/pre-receive'), join(bare, 'pushing'), join(bare, 'broken')];
  const wait = `touch '${pushing}'; while [ ! -e '${broken}' ]; do sleep 0.05; done; exit 1`;
  writeFileSync(hook, `#!/bin/sh\n${wait}\n`, { mode: 0o755 });
  const log = join(bare, 'runs');
  world.play(`echo run >> '${log}'; echo x > x`);
  const issue = await world.file(repository, { machineId: laptop.id }, person);
  await vi.waitUntil(() => existsSync(pushing));
  await laptop.stop();
  rmSync(hook);
  writeFileSync(broken, '');
  return { issue, repository, runs: () => readFileSync(log, 'utf8').trim().split('\n').length };
}

test('finished work waits for its machine, across a restart and in nobody’s way, and is paid for once', async () => {
  const { server } = world;
  await world.setPickup({ maxConcurrent: 1 });
  const { issue, repository, runs } = await cutOff();
  const absence = /^\S.* is offline\. What the agent has finished there is delivered when it is back\.$/;
  const waits = () => vi.waitFor(async () => expect((await world.read(issue)).absence).toMatch(absence));
  await waits();
  const other = await world.attempt(world.repository(), 'echo y > y', null);
  expect(other.status).toBe('in_review');
  await server.restart();
  runPatience(server.ctx).quietMs = 0;
  await waits();
  expect(await world.read(issue)).toMatchObject({ status: 'running', attempt: 1 });
  await back();
  const delivered = await world.until(issue, 'in_review');
  expect(delivered).not.toHaveProperty('absence');
  expect(world.filesOn(repository, delivered.branch!)).toHaveProperty('x', 'x\n');
  expect(delivered.events!.filter(({ kind }) => kind === 'delivery_delayed')).toHaveLength(1);
  expect([runs(), world.github.pulls.filter((pull) => pull.repository === repository).length]).toEqual([1, 1]);
});

test('hours without the server cost an agent none of its time', async () => {
  const { server } = world;
  world.play('while [ ! -e done ]; do sleep 0.05; done');
  const issue = await world.file(world.repository(), { machineId: laptop.id });
  const running = () =>
    server.ctx.db
      .prepare<[string], { deadline: number; folder: string }>(
        `SELECT j.deadline_at AS deadline, p.folder FROM jobs j JOIN job_places p USING (owner_id)
         WHERE j.owner_id = ? AND j.step = 'running'`,
      )
      .get(issue.id);
  await vi.waitUntil(running);
  const { deadline, folder } = running()!;
  const lost = 3 * 3_600_000;
  server.ctx.db.prepare('UPDATE server_presence SET seen_at = seen_at - ?').run(lost);
  await server.restart();
  await vi.waitUntil(() => running()!.deadline !== deadline);
  expect(Math.round((running()!.deadline - deadline) / 600_000)).toBe(lost / 600_000);
  writeFileSync(join(folder, 'done'), '');
  await world.until(issue, 'in_review');
});

test.each([
  ['the issue was cancelled', (issue: Issue) => world.act(issue, 'cancel'), 'cancelled' as const],
  ['the machine was removed', () => world.owner.call('DELETE', `/machines/${laptop.id}`), 'failed' as const],
])('when %s meanwhile, nothing is pushed until somebody starts it again, which takes no other run', async (...row) => {
  const [, happens, status] = row;
  const { issue, repository, runs } = await cutOff();
  await happens(issue);
  const { error, events } = await world.until(issue, status);
  const told = error ?? events!.find(({ kind }) => kind === 'cancelled')!.message;
  expect(told).toMatch(/had finished|has finished.* in \/.* on the branch nuvra\//);
  expect(told).toContain('Start the issue again on the same machine');
  await back();
  expect(world.branchesOf(repository)).toEqual(['main']);
  await world.act(issue, 'retry', { pickupDelayMs: 0 });
  const { branch, attempt, writeupMd } = await world.until(issue, 'in_review');
  expect(world.filesOn(repository, branch!)).toHaveProperty('x', 'x\n');
  expect([runs(), attempt, writeupMd]).toEqual([1, 1, 'Done.']);
});

test('choosing another agent for a while costs no run of work that only has to be delivered', async () => {
  const { issue, repository, runs } = await cutOff();
  await world.act(issue, 'cancel');
  await back();
  const choose = (backend: string) => world.owner.call('PATCH', `/issues/${issue.id}`, { backend });
  await choose('codex');
  await world.act(issue, 'retry', { pickupDelayMs: 3_600_000 });
  expect((await world.read(issue)).status).toBe('queued');
  await choose('claude-code');
  const { branch, events } = await world.until(issue, 'in_review');
  expect(events!.filter(({ kind }) => kind === 'delivery_resumed')).toHaveLength(1);
  expect(world.filesOn(repository, branch!)).toHaveProperty('x', 'x\n');
  expect(runs()).toBe(1);
});

const begunOf = async (issue: Issue) =>
  (await world.read(issue)).events!.filter(({ kind }) => kind === 'repository_ready').length;

const goTo = async (issue: Issue, machineId: string) => {
  await world.owner.call('PATCH', `/issues/${issue.id}`, { machineId });
  await world.act(issue, 'retry', { pickupDelayMs: 0 });
};

/** Has an issue whose work was cut off begin on the server, and ends that. */
async function beginElsewhere(issue: Issue): Promise<void> {
  await world.act(issue, 'cancel');
  world.play('sleep 600');
  await goTo(issue, '');
  await expect.poll(() => begunOf(issue)).toBe(2);
  await world.act(issue, 'cancel');
  await back();
}

test('an issue that has begun elsewhere, and is back, takes no other run for what it had finished', async () => {
  const { issue, repository, runs } = await cutOff();
  await beginElsewhere(issue);
  await goTo(issue, laptop.id);
  const { branch } = await world.until(issue, 'in_review');
  expect(world.filesOn(repository, branch!)).toHaveProperty('x', 'x\n');
  expect([runs(), await begunOf(issue)]).toEqual([1, 2]);
});

test('an issue that is back with more to do goes on from what it had finished there', async () => {
  const { issue, repository } = await cutOff();
  await beginElsewhere(issue);
  await world.owner.call('PATCH', `/issues/${issue.id}`, { writeupMd: 'Add y, too.' });
  world.play('echo y > y');
  await goTo(issue, laptop.id);
  const { branch } = await world.until(issue, 'in_review');
  expect(world.filesOn(repository, branch!)).toMatchObject({ x: 'x\n', y: 'y\n' });
});

test('when people have written more meanwhile, the next run is told, and goes on from the finished work', async () => {
  const { issue, repository, runs } = await cutOff();
  await world.owner.call('PATCH', `/issues/${issue.id}`, { writeupMd: 'Add y, too.' });
  await world.act(issue, 'cancel');
  const { events } = await world.read(issue);
  expect(events![0]!.message).toMatch(/had finished\. .* its next run goes on from that work\.$/);
  await back();
  world.play('echo "$PROMPT" > y');
  await world.act(issue, 'retry', { pickupDelayMs: 0 });
  const { branch } = await world.until(issue, 'in_review');
  expect(world.filesOn(repository, branch!)).toMatchObject({ x: 'x\n', y: expect.stringContaining('Add y, too.') });
  expect(runs()).toBe(1);
});

test('when whoever started it leaves meanwhile, somebody else has it delivered from the team’s machine', async () => {
  const { owner, member, orgId, server } = world;
  const isTeams = (is: boolean) =>
    server.ctx.db.prepare("UPDATE machines SET org_id = ?, visibility = 'everyone'").run(is ? orgId : null);
  isTeams(true);
  const { issue, repository, runs } = await cutOff(member);
  await owner.call('DELETE', `/orgs/${orgId}/members/${member.id}`);
  expect((await world.until(issue, 'failed')).error).toMatch(
    /no longer a member.* is still on .* in \/.* on the branch nuvra\/.* without another run\.$/,
  );
  isTeams(false);
  await back();
  await world.act(issue, 'retry', { pickupDelayMs: 0 });
  const { branch } = await world.until(issue, 'in_review');
  expect(world.filesOn(repository, branch!)).toHaveProperty('x', 'x\n');
  expect(runs()).toBe(1);
});
