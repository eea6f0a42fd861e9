import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { enter, NEW_AGENT, playAgents } from '../testing/room';
import { startTestServer, type TestPerson, type TestServer } from '../testing/server';
import { runKeys } from './run-keys';
import { seatOf } from './seat';

let server: TestServer;
let owner: TestPerson;
let adder: TestPerson;
let team: string;

beforeAll(async () => {
  server = await startTestServer();
  [owner, adder] = (await Promise.all(['Owner', 'Adder'].map(server.person))) as [TestPerson, TestPerson];
  team = (await owner.call('POST', '/orgs', { name: 'Team' })).body.org.id;
  const { code } = (await owner.call('POST', `/orgs/${team}/invites`, {})).body.invite;
  await adder.call('POST', `/orgs/invites/${code}/join`);
  await playAgents(adder, 'laptop');
  await owner.call('PUT', `/orgs/${team}/anthropic-key`, { apiKey: 'key-of-the-team' });
  await adder.call('POST', '/auth/anthropic-byok-key', { apiKey: 'key-of-the-adder' });
});
afterAll(() => server.close());

const signedIn = (key: string) => ({
  ANTHROPIC_API_KEY: key,
  ANTHROPIC_AUTH_TOKEN: '',
  CLAUDE_CODE_OAUTH_TOKEN: '',
  CLAUDE_CODE_USE_BEDROCK: '',
  CLAUDE_CODE_USE_VERTEX: '',
  CLAUDE_CODE_USE_FOUNDRY: '',
});

test.each([
  ['cli', {}, {}],
  ['byok', signedIn('key-of-the-adder'), signedIn('key-of-the-team')],
  ['server', signedIn('key-of-the-team'), signedIn('key-of-the-team')],
])('the keys of a run that signs in by "%s", and once whoever added the agent has left', async (authMode, ...keys) => {
  const roomId = (await adder.call('POST', '/rooms', { name: 'Session', orgId: team })).body.id;
  const wanted = { ...NEW_AGENT, authMode, machineId: 'laptop' };
  const { id } = (await adder.call('POST', `/rooms/${roomId}/agents`, wanted)).body;
  const given = () => runKeys(server.ctx, seatOf(server.ctx.db, roomId, id), team);
  const before = given();
  // As when the workspace's owner has taken the room over.
  server.ctx.db.prepare('UPDATE room_members SET person_id = ? WHERE room_id = ?').run(owner.id, roomId);
  server.ctx.db.prepare("UPDATE rooms SET visibility = 'private' WHERE id = ?").run(roomId);
  expect([before, given()]).toEqual(keys);
});

test('a cloud agent gets no key once its room’s owner has chosen their plan for that tool', async () => {
  const roomId = (await adder.call('POST', '/rooms', { name: 'Session', orgId: team })).body.id;
  const add = async (place: object) =>
    (await owner.call('POST', `/rooms/${roomId}/agents`, { ...NEW_AGENT, authMode: 'server', ...place })).body.id;
  await playAgents(owner, 'desk');
  const agents = [
    await add({ runtime: 'cloud', repoUrl: 'https://github.com/team/project' }),
    await add({ machineId: 'desk' }),
  ];
  const haveKeys = () =>
    agents.map((id) => 'ANTHROPIC_API_KEY' in runKeys(server.ctx, seatOf(server.ctx.db, roomId, id), team));
  const choosePlan = (who: TestPerson, provider: string) =>
    who.call('PUT', '/auth/cli-auth-mode', { provider, mode: 'subscription' });

  // Neither the choice of whoever added the agent counts, nor that for another tool.
  await choosePlan(owner, 'anthropic');
  await choosePlan(adder, 'openai');
  expect(haveKeys()).toEqual([true, true]);
  await choosePlan(adder, 'anthropic');
  expect(haveKeys()).toEqual([false, true]);
});

test.each([
  ['claude-code', 'Anthropic', 'anthropic', { ANTHROPIC_API_KEY: 'team-key' }],
  ['codex', 'OpenAI', 'openai', { CODEX_API_KEY: 'team-key', NUVRA_ONLY_GIVEN_KEYS: '1' }],
  ['cursor', 'Cursor', 'cursor', { CURSOR_API_KEY: 'team-key' }],
  ['opencode', null, 'openai', { OPENAI_API_KEY: 'team-key', ANTHROPIC_API_KEY: '' }],
] as const)('on a machine with team keys nobody’s sign-in serves %s', async (backend, vendor, provider, withKey) => {
  const orgId = (await owner.call('POST', '/orgs', { name: 'Without keys' })).body.org.id;
  const machine = await playAgents(owner, `shared-${backend}`);
  server.ctx.db.prepare("UPDATE machines SET org_id = ?, key_policy = 'team_keys' WHERE id = ?").run(orgId, machine.id);
  const roomId = (await owner.call('POST', '/rooms', { name: 'Session', orgId })).body.id;
  const { id } = (await owner.call('POST', `/rooms/${roomId}/agents`, { ...NEW_AGENT, backend, machineId: machine.id }))
    .body;
  const window = await enter(owner, roomId);
  const work = () => window.socket.emit('plove-message', id, 'Work', null);
  const hidden = backend === 'opencode' ? { OPENCODE_AUTH_CONTENT: '{}' } : {};

  work();
  if (vendor) {
    const sentence = `This workspace has no ${vendor} key. An admin can add one in Settings → API keys.`;
    await vi.waitUntil(() => window.statuses[id] === `error: ${sentence}`);
    expect(machine.prompts).toEqual([]);
  } else {
    const run = await vi.waitUntil(() => machine.prompts[0]);
    expect(run.env).toMatchObject({ ...hidden, OPENAI_API_KEY: '', ANTHROPIC_API_KEY: '' });
    machine.say(run, { kind: 'done', result: '' });
    await vi.waitUntil(() => window.statuses[id] === 'idle');
  }
  await owner.call('PUT', `/orgs/${orgId}/${provider}-key`, { apiKey: 'team-key' });
  const next = machine.nextPrompt();
  work();
  expect((await next).env).toMatchObject({ ...hidden, ...withKey });
});

test('an agent on the server that has no key says where one is added, and not how a computer is signed in', async () => {
  const orgId = (await owner.call('POST', '/orgs', { name: 'Without keys' })).body.org.id;
  const machine = await playAgents(owner, 'on-the-server');
  const roomId = (await owner.call('POST', '/rooms', { name: 'Session', orgId })).body.id;
  const { id } = (await owner.call('POST', `/rooms/${roomId}/agents`, { ...NEW_AGENT, machineId: machine.id })).body;
  server.ctx.db.prepare('UPDATE machines SET hosted_agent = ? WHERE id = ?').run(id, machine.id);
  const window = await enter(owner, roomId);
  const prompt = machine.nextPrompt();
  window.socket.emit('plove-message', id, 'Work', null);
  machine.say(await prompt, { kind: 'error', message: 'Quit Nuvra and reopen it.', code: 'needs_key' });
  await vi.waitUntil(() => window.statuses[id]?.startsWith('error: This workspace has no Anthropic key.'));

  await owner.call('PUT', `/orgs/${orgId}/anthropic-key`, { apiKey: 'mistyped' });
  const next = machine.nextPrompt();
  window.socket.emit('plove-message', id, 'Work', null);
  machine.say(await next, { kind: 'error', message: 'Anthropic refuses the key.', code: 'needs_key' });
  await vi.waitUntil(() => window.statuses[id]?.includes('Check the key in Settings'));
});
