import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { Reply, type StubGithub, startStubGithub } from '../../../test/stub-github';
import { startTestServer, type TestPerson, type TestServer } from '../testing/server';
import { githubToken } from './github';
import { keyForRun } from './provider-keys';
import { recordUsage } from './usage';

let outside: StubGithub;
let server: TestServer;
let owner: TestPerson;
let member: TestPerson;
let team: string;

beforeAll(async () => {
  outside = await startStubGithub();
  outside.issueToken('octo', 'good-token-0123456789');
  // It plays the sandbox provider too, which knows the same key.
  outside.route('GET /sandboxes', (request) => [outside.loginOf(request)]);
  const api = outside.url;
  server = await startTestServer({ config: { githubApi: api, sandboxApi: api } });
  owner = await server.person('Owner');
  member = await server.person('Member');
  team = (await owner.call('POST', '/orgs', { name: 'Team' })).body.org.id;
  const { invite } = (await owner.call('POST', `/orgs/${team}/invites`, {})).body;
  await member.call('POST', `/orgs/invites/${invite.code}/join`);
});
afterAll(async () => {
  await server.close();
  outside.stop();
});

test('keys leave only a hint behind, in answers and on the disk', async () => {
  const own = 'sk-own-secret-value-1111';
  const shared = 'sk-shared-secret-value-2222';
  expect((await member.call('POST', '/auth/anthropic-byok-key', { apiKey: ` ${own}\n` })).body).toEqual({
    userAnthropicByokConfigured: true,
    userAnthropicByokHint: '…1111',
  });
  await owner.call('PUT', `/orgs/${team}/anthropic-key`, { apiKey: shared });
  const { keys } = (await member.call('GET', `/workspace?orgId=${team}`)).body;
  expect(keys.filter((key: { configured: boolean }) => key.configured)).toEqual([
    {
      id: 'org-anthropic',
      owner: 'team',
      provider: 'anthropic',
      label: 'Anthropic',
      configured: true,
      hint: '…2222',
      canManage: false,
    },
    {
      id: 'user-anthropic',
      owner: 'user',
      provider: 'anthropic',
      label: 'Anthropic',
      configured: true,
      hint: '…1111',
      canManage: true,
    },
  ]);
  expect((await member.call('GET', `/auth/status?orgId=${team}`)).body).toMatchObject({
    userAnthropicByokConfigured: true,
    orgAnthropicKeyConfigured: true,
    orgOpenaiKeyConfigured: false,
    userClaudeAuthMode: 'api_key',
  });

  const folder = server.ctx.config.dataDir;
  const stored = readdirSync(folder, { withFileTypes: true })
    .filter((entry) => entry.isFile())
    .map(({ name }) => readFileSync(join(folder, name), 'latin1'));
  expect(stored.join('').includes('secret-value')).toBe(false);

  // A run takes the person's own key first.
  expect(keyForRun(server.ctx, member.id, team, 'anthropic')).toBe(own);
  await member.call('DELETE', '/auth/anthropic-byok-key');
  expect(keyForRun(server.ctx, member.id, team, 'anthropic')).toBe(shared);
  expect(keyForRun(server.ctx, member.id, member.personalId, 'anthropic')).toBeNull();
});

test('the personal workspace uses the person’s keys, however it is named', async () => {
  await owner.call('PUT', `/orgs/${owner.personalId}/openai-key`, { apiKey: 'sk-personal-0123456789' });
  const named = await Promise.all(
    ['', '?orgId=personal', `?orgId=${owner.personalId}`].map((query) => owner.call('GET', `/workspace${query}`)),
  );
  for (const { body } of named) {
    expect(body.keys.map((key: { id: string }) => key.id)).toEqual(['user-cursor', 'user-anthropic', 'user-openai']);
    expect(body.keys[2].configured).toBe(true);
  }
});

test('a GitHub token is tried before it is kept', async () => {
  const post = (token: string, who = owner) => who.call('POST', '/workspace/github', { token, orgId: team });
  expect(await post('bad-token')).toEqual({ status: 400, body: { error: 'GitHub doesn’t accept that.' } });
  expect((await post('two words')).status).toBe(400);
  expect((await post('good-token-0123456789', member)).status).toBe(403);
  expect(githubToken(server.ctx, team)).toBeNull();

  expect((await post('good-token-0123456789')).body).toMatchObject({ connected: true, login: 'octo', hint: '…6789' });
  expect(githubToken(server.ctx, team)).toBe('good-token-0123456789');
  expect((await member.call('GET', `/workspace/github?orgId=${team}`)).body.canManage).toBe(false);

  const repair = outside.route('GET /user', () => new Reply(500));
  expect((await post('good-token-0123456789')).status).toBe(502);
  repair();
  expect((await owner.call('DELETE', `/workspace/github?orgId=${team}`)).body.connected).toBe(false);
});

test('a sandbox account keeps only a key that works, and is never on', async () => {
  const put = (path: string, body: object) =>
    owner.call('PUT', `/workspace/sandbox-account${path}`, { orgId: team, ...body });
  expect((await put('/key', { apiKey: 'wrong', workspace: 'acme' })).status).toBe(400);
  expect((await put('/key', { apiKey: 'good-token-0123456789', workspace: 'acme' })).body.enabled).toBe(false);
  // As an earlier version could leave it.
  server.ctx.db.exec('UPDATE sandbox_accounts SET enabled = 1');
  const { body } = await owner.call('GET', `/workspace/sandbox-account?orgId=${team}`);
  expect(body).toMatchObject({ configured: true, enabled: false, hint: '…6789', unavailable: expect.any(String) });
  expect(await put('', { enabled: true })).toEqual({ status: 409, body: { error: body.unavailable } });
  expect((await put('', { enabled: false })).status).toBe(200);
  const cleared = await owner.call('DELETE', `/workspace/sandbox-account/key?orgId=${team}`);
  expect(cleared.body).toEqual({ configured: false, enabled: false, canManage: true, unavailable: body.unavailable });
});

test('token usage is summed by model, backend and place', async () => {
  const turn = { orgId: team, personId: owner.id, modelId: 'a', backend: 'codex', inputTokens: 10, outputTokens: 1 };
  expect((await owner.call('GET', `/orgs/${team}/token-usage`)).body.byModel).toEqual([]);
  recordUsage(server.ctx.db, { ...turn, surface: 'room', costCents: 0.4 });
  recordUsage(server.ctx.db, { ...turn, surface: 'room', costCents: 0.4 });
  recordUsage(server.ctx.db, { ...turn, surface: 'issue', costCents: 0 });
  const { totals, byModel } = (await owner.call('GET', `/orgs/${team}/token-usage?days=30`)).body;
  expect(totals).toEqual({ inputTokens: 30, outputTokens: 3, turns: 3, costCents: 0.8 });
  expect(byModel.map((row: { surface: string; turns: number }) => [row.surface, row.turns])).toEqual([
    ['room', 2],
    ['issue', 1],
  ]);
});

test('a workspace’s use is counted from what it has, guests included', async () => {
  const guest = await server.person('Guest');
  const roomId = (await owner.call('POST', '/rooms', { name: 'Session', orgId: team })).body.id;
  const { code } = (await owner.call('POST', `/auth/${roomId}/invite`, { role: 'viewer' })).body;
  await guest.call('POST', `/auth/invite/${code}/join`);
  const seat = { label: 'Bolt', backend: 'codex', runtime: 'cloud', authMode: 'server' };
  await owner.call('POST', `/rooms/${roomId}/agents`, { ...seat, repoUrl: 'https://github.com/team/project' });
  const usage = async () => (await owner.call('GET', `/orgs/${team}/entitlements`)).body.usage;
  expect(await usage()).toMatchObject({ drivers: 2, viewers: 1, activeRooms: 1, concurrentSandboxes: 0 });
  await owner.call('POST', `/rooms/${roomId}/stop`);
  expect((await usage()).activeRooms).toBe(0);
});
