import { existsSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { Reply } from '../../../test/stub-github';
import { jobPatience } from '../jobs/wake';
import { type DeliveryWorld, startDeliveryWorld } from '../testing/deliveries';

let world: DeliveryWorld;
beforeAll(async () => {
  world = await startDeliveryWorld();
});
afterAll(() => world.close());

const START = { 'a.txt': 'one\ntwo\nthree\n' };
const pullsOf = (repository: string) =>
  world.github.pulls
    .filter((pull) => pull.repository === repository)
    .map((pull) => ({ ...pull, hasConflicts: world.github.compare(pull).hasConflicts }));

test('a cloud agent that works on main has its work on a branch of its own, also where everything is approved first', async () => {
  const repository = world.repository();
  const session = await world.session({ approvalMode: 'all' });
  const bolt = await session.add(repository, 'Bolt', { autoCreatePR: true });
  await session.work(bolt, 'git checkout -q main; echo x > x');
  await session.said(/pull request/);
  expect(pullsOf(repository)).toMatchObject([{ head: bolt.branch, base: 'main' }]);
  expect(world.filesOn(repository, bolt.branch!)).toEqual({ ...START, x: 'x\n' });
  expect(world.filesOn(repository, 'main')).toEqual(START);

  await session.work(bolt, 'git checkout -q main; echo y > y; commit y');
  await vi.waitFor(() => expect(world.filesOn(repository, bolt.branch!)).toEqual({ ...START, x: 'x\n', y: 'y\n' }));
  expect(pullsOf(repository)).toHaveLength(1);
  expect(world.filesOn(repository, 'main')).toEqual(START);
});

test.each([
  ['waits for GitHub to be back', ''],
  ['comes also when the agent is stopped meanwhile', '/agents/AGENT/stop'],
  ['comes also when the session is archived meanwhile', '/archive'],
])('a cloud agent’s pull request %s', async (_, meanwhile) => {
  jobPatience(world.server.ctx).retryMs = 10;
  const undo = world.github.route('POST /repos/:owner/:repo/pulls', () => new Reply(503, ''));
  const repository = world.repository();
  const session = await world.session();
  const bolt = await session.add(repository, 'Bolt', { autoCreatePR: true });
  await session.work(bolt, 'echo x > x');
  await session.said(/can’t be reached right now\. What the agent has finished is pushed as soon as that works/);
  if (meanwhile) await world.owner.call('POST', `/rooms/${session.roomId}${meanwhile.replace('AGENT', bolt.id)}`);
  undo();
  await vi.waitFor(() => expect(pullsOf(repository)).toMatchObject([{ head: bolt.branch, base: 'main' }]));
  if (!meanwhile) await session.said(/^\* The work of Bolt is in its pull request/);
});

test('what a cloud agent does while its earlier work is being pushed is pushed too', async () => {
  jobPatience(world.server.ctx).retryMs = 10;
  const repository = world.repository();
  const bare = world.github.barePath(repository);
  const [hook, pushing, free] = [join(bare, 'hooks/pre-receive'), join(bare, 'pushing'), join(bare, 'free')];
  const script = `#!/bin/sh\ntouch '${pushing}'; while [ ! -e '${free}' ]; do sleep 0.05; done\n`;
  writeFileSync(hook, script, { mode: 0o755 });
  const session = await world.session();
  const bolt = await session.add(repository, 'Bolt', { autoCreatePR: true });
  await session.work(bolt, 'echo x > x');
  await vi.waitUntil(() => existsSync(pushing));
  // Only the next push asks this.
  let refusals = 0;
  const undo = world.github.route('GET /repos/:owner/:repo/pulls', () => new Reply(503, String(++refusals)));
  await session.work(bolt, 'echo y > y');
  writeFileSync(free, '');
  await session.said(/^\* The work of Bolt is in its pull request/);
  await vi.waitUntil(() => refusals > 0);
  undo();
  await vi.waitFor(() => expect(world.filesOn(repository, bolt.branch!)).toEqual({ ...START, x: 'x\n', y: 'y\n' }));
  expect(pullsOf(repository)).toHaveLength(1);
});

test('a cloud agent’s commits say what it was asked, but no secret and nothing that is off the record', async () => {
  const repository = world.repository();
  const session = await world.session();
  const bolt = await session.add(repository, 'Bolt', { autoCreatePR: true });
  await session.work(bolt, 'echo x > x', 'Add x with TOKEN=abc123');
  await session.said(/pull request/);
  await session.work(bolt, 'echo y > y', 'We let Max go, so add y', { space: { origin: 'space', offRecord: true } });
  const subjects = () => world.github.git(repository, 'log', '-2', '--format=%s', bolt.branch!).trim().split('\n');
  await vi.waitFor(() => expect(subjects()).toEqual(['Work of Bolt', 'Add x with TOKEN=[redacted]']));
});

test('a restart in the middle of its push doesn’t make a cloud agent forget its pull request', async () => {
  const repository = world.repository();
  const session = await world.session();
  const bolt = await session.add(repository, 'Bolt', { autoCreatePR: true });
  const pushing = join(world.home.path, 'pushing');
  const hook = join(world.github.barePath(repository), 'hooks/pre-receive');
  writeFileSync(hook, `#!/bin/sh\ntouch '${pushing}'; sleep 3\n`, { mode: 0o755 });
  await session.start(bolt, 'echo x > x');
  await vi.waitUntil(() => existsSync(pushing));
  await world.server.restart();
  await vi.waitFor(() => expect(pullsOf(repository)).toMatchObject([{ base: 'main', state: 'open' }]));
  expect(world.filesOn(repository, pullsOf(repository)[0]!.head)).toEqual({ ...START, x: 'x\n' });
});

test('after a squash merge the next pull request has only what came since, and no conflict', async () => {
  const repository = world.repository();
  const session = await world.session();
  const bolt = await session.add(repository, 'Bolt', await session.clone(repository));
  const next = async (text: string) => {
    await session.work(bolt, text);
    expect(await session.integrate(bolt)).toMatchObject({ status: 'pr_ready' });
    return pullsOf(repository).at(-1)!;
  };
  const first = await next("printf 'one\\n2\\nthree\\n' > a.txt");
  world.github.mergePull(world.github.pulls.find(({ repository: of }) => of === repository)!, 'squash', 'team');
  expect((await session.integrate(bolt)).error).toBe('Bolt has changed nothing yet.');

  const second = await next("printf 'one\\n2 and more\\nthree\\n' > a.txt");
  expect(second).toMatchObject({ number: first.number + 1, base: 'main', state: 'open', hasConflicts: false });
  expect(world.github.compare(second).files).toMatchObject([{ filename: 'a.txt', additions: 1, deletions: 1 }]);
  // Its branch was merged and left, so work that began again at the base doesn't go back to it.
  world.github.mergePull(world.github.pulls.findLast(({ repository: of }) => of === repository)!, 'squash', 'team');
  const third = await next("git checkout -q main; git pull -q; printf 'one\\n3\\nthree\\n' > a.txt");
  expect(third).toMatchObject({ number: second.number + 1, hasConflicts: false });
  expect(world.filesOn(repository, 'main')).toEqual({ 'a.txt': 'one\n2 and more\nthree\n' });
});

test('a colleague’s commit on the agent’s branch comes along, or is named where the two conflict', async () => {
  const repository = world.repository();
  const session = await world.session();
  const bolt = await session.add(repository, 'Bolt', await session.clone(repository));
  await session.work(bolt, 'echo x > x');
  await session.integrate(bolt);
  const theirs = (content: string) => world.github.commitFiles(repository, bolt.branch!, { theirs: content });
  theirs('one\n');
  await session.work(bolt, 'echo y > y');
  expect(await session.integrate(bolt)).toMatchObject({ status: 'pr_ready' });
  expect(world.filesOn(repository, bolt.branch!)).toEqual({ ...START, x: 'x\n', y: 'y\n', theirs: 'one\n' });
  theirs('two\n');
  await session.work(bolt, 'echo three > theirs');
  expect((await session.integrate(bolt)).error).toMatch(/^Nothing was pushed: \S+ has commits on GitHub .*\.$/);
  expect(world.filesOn(repository, bolt.branch!).theirs).toBe('two\n');
});

test('the base is asked of GitHub where nobody chose one', async () => {
  const repository = 'team/old-names';
  world.github.createRepository(repository, START, { defaultBranch: 'master' });
  const session = await world.session();
  // What the page sends then.
  const bolt = await session.add(repository, 'Bolt', await session.clone(repository, 'main'));
  await session.work(bolt, 'echo x > x');
  expect(await session.integrate(bolt)).toMatchObject({ status: 'pr_ready' });
  expect(pullsOf(repository)).toMatchObject([{ base: 'master' }]);
});

test('integrating waits for everybody who works in the folder', async () => {
  const repository = world.repository();
  const session = await world.session();
  const place = await session.clone(repository);
  const [bolt, sage] = [await session.add(repository, 'Bolt', place), await session.add(repository, 'Sage', place)];
  await session.work(bolt, 'echo x > x');
  const go = join(world.home.path, 'go');
  await session.start(sage, `echo half > y; while [ ! -e '${go}' ]; do sleep 0.1; done; echo whole > y`);
  await vi.waitUntil(() => existsSync(join(place.repoPath, 'y')));
  expect(await session.integrate(bolt)).toMatchObject({ status: 'queued', queuedBehind: { label: 'Sage' } });
  await session.said(/waits for Sage/);
  expect(world.branchesOf(repository)).toEqual(['main']);

  world.play('git fetch -q; git merge -q --no-edit "$(echo "$PROMPT" | grep -o "origin/nuvra/[^ ]*" | head -1)"');
  writeFileSync(go, '');
  await session.said(/^\* The work of Bolt is in: /);
  expect(world.filesOn(repository, pullsOf(repository)[0]!.head)).toEqual({ ...START, x: 'x\n', y: 'whole\n' });
});

test('an old clone’s work is merged across many new commits; what isn’t merged is named', async () => {
  const repository = world.repository();
  const session = await world.session();
  const add = async (label: string) => session.add(repository, label, await session.clone(repository));
  const bolt = await add('Bolt');
  const sage = await add('Sage');
  await session.work(bolt, 'echo x > x');
  await session.work(sage, 'echo y > y');
  // In one process: while the test waits for git, server and machine stand still, and lose each other after 45 seconds.
  const steps =
    '!for at in $(seq 60); do git reset -q --soft $(git commit-tree -p HEAD -m "Step $at" HEAD^{tree}); done';
  world.github.changeBranch(repository, 'main', (git) => git('-c', `alias.steps=${steps}`, 'steps'));
  const merging = 'git merge -q --no-edit "$(echo "$PROMPT" | grep -o "origin/nuvra/[^ ]*" | head -1)"';
  world.play(merging);
  expect(await session.integrate(bolt)).toMatchObject({ status: 'running' });
  await session.said(/^\* The work of Bolt is in: /);

  world.play('echo "It cannot be merged."');
  await session.integrate(sage);
  await session.said(/^\* The work of Sage was left out\. Integrator ended without/);
  world.play('false');
  await session.integrate(sage);
  await session.said(/^\* The work of Sage was left out\. The script failed/);
  const { head } = pullsOf(repository)[0]!;
  expect(world.filesOn(repository, head)).toEqual({ ...START, x: 'x\n' });
  world.play(merging);
  await session.integrate(sage);
  await session.said(/^\* The work of Sage is in: /);

  // Once all of it was merged as one commit, both begin again from there.
  world.github.mergePull(world.github.pulls.find(({ repository: of }) => of === repository)!, 'squash', 'team');
  await session.work(bolt, 'echo more > x');
  world.play(merging);
  await session.integrate(bolt);
  await vi.waitFor(() => expect(pullsOf(repository)).toHaveLength(2));
  const last = pullsOf(repository)[1]!;
  expect(last).toMatchObject({ base: 'main', hasConflicts: false });
  expect(world.github.compare(last).files).toMatchObject([{ filename: 'x' }]);
});
