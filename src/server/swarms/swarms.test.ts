import { strFromU8, unzipSync } from 'fflate';
import { afterAll, afterEach, beforeAll, expect, test, vi } from 'vitest';
import { callTool } from '../../../test/swarm-calls';
import { SWARM_GOAL } from '../../../test/swarm-script';
import { enter, NEW_AGENT } from '../testing/room';
import { type SwarmWorld, startSwarmWorld } from '../testing/swarms';

let world: SwarmWorld;
beforeAll(async () => {
  world = await startSwarmWorld();
});
afterEach(() => world.stopAll());
afterAll(() => world.close());

const get = (path: string, etag = '') =>
  fetch(`${world.server.url}/api${path}`, {
    headers: { Authorization: `Bearer ${world.member.token}`, 'If-None-Match': etag },
  });

test('a draft takes its title from the goal, keeps its limits in bounds, and counts once it is started', async () => {
  const { owner, orgId } = world;
  const used = async () => (await owner.call('GET', `/orgs/${orgId}/entitlements`)).body.usage.swarmsThisWeek;
  const swarm = await world.swarm({ autoStart: false, maxWorkers: 99, maxRunning: 99 });
  const draft = (await swarm.read()).swarm;
  expect(draft).toMatchObject({
    title: SWARM_GOAL.split('\n')[0],
    status: 'draft',
    maxWorkers: 8,
    maxRunning: 6,
    orgId,
  });
  expect([draft.deadlineAt, await swarm.busy(), await used()]).toEqual([undefined, [], 0]);
  expect((await swarm.patch({ maxWorkers: 1 })).body.swarm).toMatchObject({ maxWorkers: 1, maxRunning: 2 });
  expect((await swarm.act('start')).body.swarm).toMatchObject({ status: 'planning', deadlineAt: expect.any(Number) });
  expect(await used()).toBe(1);

  const personal = (await owner.call('POST', '/swarms', { goal: SWARM_GOAL, orgId: null, autoStart: false })).body
    .swarm;
  expect(personal).not.toHaveProperty('orgId');
  expect((await owner.call('GET', '/swarms')).body).toMatchObject([{ id: personal.id, totalAgents: 1 }]);
});

test('what the input or the status doesn’t allow gets a sentence', async () => {
  const { owner, orgId } = world;
  const create = (more: object) => owner.call('POST', '/swarms', { orgId, goal: SWARM_GOAL, ...more });
  const swarm = await world.swarm();
  const cases: [Promise<unknown>, number, string][] = [
    [create({ goal: 'Too short' }), 400, 'at least 20 characters'],
    [create({ budgetUsd: 0 }), 400, 'at least $1'],
    [create({ deadlineHours: 1e6 }), 400, 'a year from now'],
    [create({ repoUrl: 'file:///etc' }), 400, 'GitHub repository'],
    [swarm.patch({ budgetUsd: 0 }), 400, 'more than $0'],
    [swarm.direct(' '), 400, 'Write something'],
    [swarm.act('start'), 409, 'is running, so it can’t be started'],
    [swarm.act('approve'), 409, 'can’t be approved'],
    [owner.call('DELETE', `/swarms/${swarm.id}`), 409, 'can’t be deleted'],
  ];
  for (const [answer, status, sentence] of cases)
    expect(await answer).toMatchObject({ status, body: { error: expect.stringContaining(sentence) } });
  expect((await swarm.patch({ deadlineHours: 0 })).body.swarm.stopReason).toBe('deadline');
  expect((await swarm.direct('Go on')).body.error).toContain('was stopped');
});

test('members only read; an admin can hold back a swarm on somebody’s own machine but not steer it', async () => {
  const { owner, member, orgId } = world;
  const swarm = await world.swarm();
  expect((await member.call('GET', `/swarms/${swarm.id}`)).body.canEdit).toBe(false);
  const tries = ['start', 'pause', 'resume', 'stop', 'approve', 'reject', 'directives'].map((action) =>
    swarm.act(action, { body: 'Hi' }, member),
  );
  for (const answer of [...tries, swarm.patch({}, member), member.call('DELETE', `/swarms/${swarm.id}`)])
    expect((await answer).status).toBe(403);

  const theirs = await world.swarm({}, member, await world.connect(member, 'members-own'));
  const lead = await theirs.next();
  expect((await theirs.read()).canEdit).toBe(true);
  expect((await theirs.act('directives', { body: 'Run this' }, owner)).body.error).toContain(
    'machine that you may not use',
  );
  expect((await theirs.act('pause', {}, owner)).status).toBe(200);
  expect((await theirs.act('resume', {}, owner)).status).toBe(403);
  expect((await owner.call('DELETE', `/swarms/${theirs.id}`)).status).toBe(204);
  expect((await owner.call('GET', `/swarms/${theirs.id}`)).status).toBe(404);
  await expect(lead.post('Anybody?')).rejects.toThrow('401');
  const { db } = world.server.ctx;
  for (const from of ['messages WHERE room_id', 'job_places WHERE owner_id', 'swarm_agents WHERE swarm_id']) {
    expect(db.prepare(`SELECT 1 FROM ${from} = ?`).all(theirs.id)).toEqual([]);
  }

  const leaver = await world.server.person('Leaver');
  await leaver.call(
    'POST',
    `/orgs/invites/${(await owner.call('POST', `/orgs/${orgId}/invites`, {})).body.invite.code}/join`,
  );
  const orphan = await world.swarm({}, leaver, await world.connect(leaver, 'leavers-own'));
  await orphan.next();
  await owner.call('DELETE', `/orgs/${orgId}/members/${leaver.id}`);
  expect([await orphan.standing(), await orphan.busy()]).toEqual(['paused: needs_place', []]);
});

test('the token of a room’s run opens no swarm tool', async () => {
  const { owner, machine } = world;
  const roomId = (await owner.call('POST', '/rooms', { name: 'Room' })).body.id;
  const agentId = (await owner.call('POST', `/rooms/${roomId}/agents`, { ...NEW_AGENT, machineId: machine.id })).body
    .id;
  (await enter(owner, roomId)).socket.emit('plove-message', agentId, 'Hello');
  const { mcpServers } = await vi.waitUntil(() => machine.prompts.find((run) => run.roomId === roomId));
  expect(mcpServers).not.toHaveProperty('plove_swarm');
  const { url, headers } = mcpServers!.plove_room!;
  await expect(callTool({ url: url.replace('plove_room', 'plove_swarm'), headers }, 'team_list', {})).rejects.toThrow(
    '403',
  );
});

test('polls are told when nothing is new, and a transcript follows a call while it runs', async () => {
  const swarm = await world.swarm();
  const lead = await swarm.next();
  const paths = [`/swarms/${swarm.id}`, `/swarms/${swarm.id}/agents/${lead.run.agentId}/messages`];
  const tags = await Promise.all(paths.map(async (path) => (await get(path)).headers.get('etag')!));
  const statuses = () => Promise.all(paths.map(async (path, at) => (await get(path, tags[at])).status));
  await lead.call('task_list');
  expect(await statuses()).toEqual([304, 304]);

  const lastEntry = async () => (await world.member.call('GET', paths[1]!)).body.messages.at(-1);
  const call = { name: 'Bash', callId: 'c1' };
  world.machine.say(lead.run, { kind: 'tool_start', ...call, detail: 'x'.repeat(400) });
  await expect
    .poll(lastEntry)
    .toMatchObject({ role: 'tool', toolName: 'Bash', status: 'running', cycle: 1, content: `${'x'.repeat(299)}…` });
  tags[1] = (await get(paths[1]!)).headers.get('etag')!;
  world.machine.say(lead.run, { kind: 'tool_done', ...call, detail: 'ok' });
  await expect.poll(statuses).toEqual([304, 200]);
  await lead.fail('Boom');
  expect([await statuses(), await lastEntry()]).toMatchObject([[200, 200], { role: 'error', content: 'Boom' }]);
});

test('the export holds everything whole, under safe and distinct names', async () => {
  const swarm = await world.swarm({ title: 'Für "uns"\\' });
  const lead = await swarm.next();
  const names = {
    '../x': 'x',
    '/etc/x': 'etc/x',
    'C:\\x': 'x (2)',
    'Notes.md': 'Notes.md',
    'notes.md': 'notes (2).md',
    'x/y': 'x (3)/y',
    '..': 'file',
    '.git/config': '_.git/config',
    'nul.txt': '_nul.txt',
    'größe?.md': 'größe_.md',
  };
  for (const name of Object.keys(names)) await lead.call('artifact_put', { name, content: name });
  await lead.call('request_human', { question: 'Which one?' });
  world.machine.say(lead.run, { kind: 'tool_start', name: 'Bash', callId: 'c1', detail: 'y'.repeat(400) });
  await lead.end();

  async function download(scope: string) {
    const response = await get(`/swarms/${swarm.id}/export?scope=${scope}`);
    const files = Object.entries(unzipSync(new Uint8Array(await response.arrayBuffer())));
    return {
      name: response.headers.get('content-disposition'),
      files: Object.fromEntries(files.map(([path, bytes]) => [path, strFromU8(bytes)])),
    };
  }
  expect(await download('artifacts')).toEqual({
    name: 'attachment; filename="swarm-fur-uns-artifacts.zip"',
    files: Object.fromEntries(Object.entries(names).map(([name, path]) => [path, name])),
  });
  const { files } = await download('full');
  for (const part of [
    'mission',
    'agents',
    'board',
    'questions',
    'tasks',
    'hypotheses',
    'ledger',
    'activity',
    'transcripts/orchestrator',
  ]) {
    expect(files[`${part}.md`]).toMatch(/^# /);
    expect(() => JSON.parse(files[`${part}.json`]!)).not.toThrow();
  }
  expect(files['questions.md']).toContain('Which one?');
  expect(files['transcripts/orchestrator.md']).toContain('y'.repeat(400));
  expect(files['artifacts/etc/x']).toBe('/etc/x');
});
