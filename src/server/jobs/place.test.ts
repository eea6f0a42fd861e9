import { existsSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { Reply } from '../../../test/stub-github';
import type { Issue } from '../../common/issues';
import type { SwarmSnapshot } from '../../common/swarms';
import { migrate, openDatabase } from '../core/database';
import { insertAgent } from '../swarms/agent';
import { openCyclesOf, updateCycle } from '../swarms/cycle';
import { lookAtSwarms } from '../swarms/engine';
import { updateSwarm } from '../swarms/swarm';
import { saveTask } from '../swarms/task';
import { type DeliveryWorld, startDeliveryWorld } from '../testing/deliveries';
import { jobById } from './job';
import { insertPlace, isFromAfar, placeOf, placeOfWork } from './place-row';
import { jobMigrations } from './schema';
import { jobPatience } from './wake';

let world: DeliveryWorld;
beforeAll(async () => {
  world = await startDeliveryWorld();
});
afterAll(() => world.close());

const agents = () => join(world.server.ctx.config.dataDir, 'agents');
const homes = () => readdirSync(agents());
/** Whether an agent on the server has made a file "ready" beside its checkout. */
const isReady = () => homes().some((home) => existsSync(join(agents(), home, 'work/ready')));
const gone = () => vi.waitUntil(() => homes().length === 0);
const unfinished = async (issue: Issue) =>
  (await world.read(issue))
    .events!.filter(({ kind }) => kind === 'unfinished_work_pushed')
    .map(({ message }) => message!)
    .reverse();
/** What each branch adds to the repository's first commit. */
const added = (repository: string, branches: string[]) =>
  branches.map((branch) => {
    const { 'a.txt': _, ...files } = world.filesOn(repository, branch);
    return files;
  });

test('work that was left on the server is pushed when the issue goes on elsewhere, and the next agent is told', async () => {
  const repository = world.repository();
  const mess = `echo x > x; commit x
git checkout -q -b idea main; echo idea > idea; commit idea
git checkout -q -; echo stashed > x; git -c user.name=A -c user.email=a@example.com stash -q
git init -q lib; (cd lib; echo lib > lib)
echo half > y; false`;
  const first = await world.attempt(repository, mess, null);
  expect(first).toMatchObject({ status: 'failed', error: 'The script failed.' });
  const second = await world.attempt(first, 'git fetch -q; echo "$PROMPT"; ls; echo z > z');
  expect(second.status).toBe('in_review');
  const branches = await unfinished(second);
  expect(added(repository, branches)).toEqual([
    { x: 'x\n', y: 'half\n' },
    { idea: 'idea\n' },
    { x: 'stashed\n' },
    { lib: 'lib\n' },
  ]);
  expect(world.printed()).toContain(
    `An earlier attempt left unfinished work, which isn’t on your branch: origin/${branches[0]}`,
  );
  expect(added(repository, [second.branch!])).toEqual([{ z: 'z\n' }]);
  await gone();
  const third = await world.attempt(second, `git checkout -q origin/${branches[0]}`);
  expect(added(repository, [third.branch!])).toEqual([{ x: 'x\n', y: 'half\n', z: 'z\n' }]);
});

test('what an agent has pushed by itself is where the next one goes on, on whatever machine', async () => {
  const repository = world.repository();
  const first = await world.attempt(repository, 'echo x > x; commit x; git push -q origin HEAD; false', null);
  const second = await world.attempt(first, 'echo y > y');
  expect([second.status, second.error]).toEqual(['in_review', undefined]);
  expect(added(repository, [second.branch!])).toEqual([{ x: 'x\n', y: 'y\n' }]);
  await gone();
  expect(world.branchesOf(repository)).toHaveLength(2);
});

test('while it can’t be pushed the folder stays, also across a restart; a deleted issue’s owner is told where it went', async () => {
  const { server, owner, github } = world;
  const repository = world.repository();
  const issue = await world.attempt(repository, 'echo x > x; false', null);
  const hook = join(github.barePath(repository), 'hooks/pre-receive');
  writeFileSync(hook, '#!/bin/sh\nexit 1\n', { mode: 0o755 });
  expect((await owner.call('DELETE', `/issues/${issue.id}`)).status).toBe(204);
  await server.restart();
  expect([homes().length, world.branchesOf(repository)]).toEqual([1, ['main']]);
  writeFileSync(hook, '#!/bin/sh\n');
  jobPatience(server.ctx).removalMs = 500;
  await server.restart();
  await gone();
  const [branch] = world.branchesOf(repository).filter((name) => name !== 'main');
  expect(added(repository, [branch!])).toEqual([{ x: 'x\n' }]);
  const { items } = (await owner.call('GET', '/notifications')).body;
  expect(items[0].body).toContain(`in ${repository} on ${branch}`);
});

test('a pull request that is merged while another attempt works takes none of its work along', async () => {
  const repository = world.repository();
  const first = await world.attempt(repository, 'echo x > x', null);
  world.play('echo y > y; commit y; echo z > z; touch ../ready; sleep 600');
  await world.act(first, 'run-now');
  await vi.waitUntil(isReady);
  expect((await world.act(first, 'pull/merge', { method: 'squash' })).body.merged).toBe(true);
  await gone();
  expect(added(repository, await unfinished(first))).toEqual([{ x: 'x\n', y: 'y\n', z: 'z\n' }]);
  expect(added(repository, ['main'])).toEqual([{ x: 'x\n' }]);
});

/** A swarm on this server that builds, whose engineer does this. */
async function buildingSwarm(script: string): Promise<{ id: string; repository: string }> {
  const { owner, orgId, server } = world;
  const { db } = server.ctx;
  const repository = world.repository();
  world.play(`case "$PROMPT" in *"the engineer of"*) ${script};; *) sleep 600;; esac`);
  const wanted = {
    orgId,
    goal: 'Build the thing that we need.',
    backend: 'claude-code',
    repoUrl: `https://github.com/${repository}`,
  };
  const { id } = (await owner.call('POST', '/swarms', { ...wanted, deadlineHours: 1 })).body.swarm;
  updateSwarm(db, id, { status: 'building', phase: 'build' });
  insertAgent(db, {
    ...{ swarm_id: id, role: 'engineer', label: 'smith', brief: '', spawned_by: null },
    ...{ backend: 'claude-code', model_id: 'auto' },
  });
  saveTask(db, {
    ...{
      swarm_id: id,
      id: 't1',
      status: 'pending',
      priority: 1,
      role_hint: 'engineer',
      blocked_by: [],
      owner_id: null,
    },
    ...{ cycles: 0, kind: 'work', title: 'Build', spec: 'Build it.', result_md: null },
  });
  lookAtSwarms(server.ctx);
  await vi.waitUntil(isReady);
  return { id, repository };
}

const readSwarm = async (id: string): Promise<SwarmSnapshot> => (await world.owner.call('GET', `/swarms/${id}`)).body;

test('an engineer’s work outlives its swarm', async () => {
  const { id, repository } = await buildingSwarm('echo x > x; commit x; touch ../ready; sleep 600');
  await world.owner.call('POST', `/swarms/${id}/stop`, {});
  await gone();
  const { events } = await readSwarm(id);
  const named = events.filter(({ kind }) => kind === 'unfinished_work_pushed').map(({ message }) => message!);
  expect(added(repository, named)).toEqual([{ x: 'x\n' }]);
});

test('what an engineer has finished on this server is delivered from there, without another run, once its swarm is elsewhere', async () => {
  const { github, home, owner, server } = world;
  const { db } = server.ctx;
  jobPatience(server.ctx).retryMs = 10;
  const [log, go] = [join(home.path, 'runs'), join(home.path, 'go')];
  const work = `echo run >> '${log}'; echo x > x; touch ../ready; until [ -e '${go}' ]; do sleep 0.05; done`;
  const { id, repository } = await buildingSwarm(work);
  const cycle = openCyclesOf(db, id).find(({ task_id }) => task_id === 't1')!;
  const completion = JSON.stringify({ taskId: 't1', resultMd: 'Built.', failed: false });
  updateCycle(db, cycle.id, { has_called: 1, completion });
  const reconnect = github.route(`GET /repos/${repository}/*rest`, () => new Reply(503, ''));
  writeFileSync(go, '');
  const kinds = async () => (await readSwarm(id)).events.map(({ kind }) => kind);
  await expect.poll(kinds).toContain('delivery_delayed');
  await owner.call('POST', `/swarms/${id}/place`, { machineId: world.desk.id, backend: 'claude-code' });
  await expect.poll(kinds).toContain('delivery_resumed');
  reconnect();
  await expect.poll(async () => (await readSwarm(id)).tasks[0]!.status).toBe('done');
  const branch = world.branchesOf(repository).find((name) => name.endsWith('-smith'))!;
  expect(added(repository, [branch])).toEqual([{ x: 'x\n' }]);
  expect(readFileSync(log, 'utf8')).toBe('run\n');
  await owner.call('POST', `/swarms/${id}/stop`, {});
  await gone();
  expect(await kinds()).not.toContain('unfinished_work_pushed');
});

test('places that agents had left before these were rows are still known, with the work that waits there', () => {
  const db = openDatabase(':memory:');
  db.exec("CREATE TABLE orgs (id TEXT PRIMARY KEY); INSERT INTO orgs VALUES ('o')");
  const before = jobMigrations.findIndex((sql) => sql.includes('DROP COLUMN left_place'));
  migrate(db, [{ name: 'jobs', migrations: jobMigrations.slice(0, before) }]);
  const place = {
    origin: 'swarm' as const,
    org_id: 'o',
    owner_id: 'w',
    is_hosted: 0,
    has_work: 1,
    is_scratch: 0,
    branch: 'b',
  };
  const more = { session_id: null, session_backend: null, is_released: 0, repo_url: 'r' };
  const placeOn = (id: string, machine_id: string, agent_id = 'smith') => ({
    ...{ ...place, ...more, id, machine_id, agent_id, folder: `/${machine_id}` },
  });
  const present = [placeOn('p2', 'new'), placeOn('p3', 'far', 'carver')];
  for (const row of present) insertPlace(db, row);
  db.exec("UPDATE job_places SET folder = '/' || machine_id");
  const insert = db.prepare(`INSERT INTO jobs (id, origin, owner_id, agent_id, org_id, person_id, backend, model_id,
    machine_id, not_before, priority, group_id, time_limit_ms, step, ended_at, can_deliver, left_place)
    VALUES (?, 'swarm', 'w', ?, 'o', 'p', 'codex', 'auto', ?, 0, 0, 'w', 0, ?, ?, ?, ?)`);
  insert.run('left', 'smith', 'old', 'cancelled', 1, 1, JSON.stringify(placeOn('p1', 'old')));
  insert.run('left-too', 'smith', 'old', 'cancelled', 1, 1, JSON.stringify(placeOn('p1', 'old')));
  insert.run('going', 'smith', 'new', 'running', null, 0, null);
  insert.run('from-afar', 'carver', 'far', 'delivering', null, 0, JSON.stringify(placeOn('p3', 'far', 'carver')));
  insert.run('over', 'smith', 'new', 'done', 1, 0, null);
  migrate(db, [{ name: 'jobs', migrations: jobMigrations }]);
  const places = ['left', 'left-too', 'going', 'from-afar', 'over'].map((id) => {
    const job = jobById(db, id)!;
    return [job.place_id, placeOfWork(db, job)?.folder, isFromAfar(db, job)];
  });
  expect(places).toEqual([
    ['p1', '/old', false],
    ['p1', '/old', false],
    ['p2', '/new', false],
    ['p3', '/far', true],
    [null, '/new', false],
  ]);
  expect(placeOf(db, { owner_id: 'w', agent_id: 'smith' })?.id).toBe('p2');
  db.close();
});
