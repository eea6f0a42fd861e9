import { afterEach, expect, test, vi } from 'vitest';
import { createStandInHome, type StandInHome } from '../../../test/stand-in-home';
import type { AgentBackendOption } from '../../common/workspaces';
import { startTestServer, type TestServer } from '../testing/server';
import { hostedAtWork, hostedMinutes } from './count-usage';
import { hostedEnv } from './hosted';

let server: TestServer;
let home: StandInHome;
afterEach(async () => {
  await server?.close();
  home?.remove();
});

test('an agent’s processes learn nothing of the server’s settings', () => {
  const env = hostedEnv('/agent', {
    PATH: '/usr/bin',
    LANG: 'C.UTF-8',
    HOME: '/root',
    NUVRA_SMTP_URL: 'smtp://user:secret@example.com',
    ANTHROPIC_API_KEY: 'secret',
    NODE_OPTIONS: '--secret',
  });
  expect(env).toMatchObject({ HOME: '/agent', LANG: 'C.UTF-8', PATH: expect.stringContaining('/usr/bin') });
  expect(JSON.stringify(env)).not.toContain('secret');
  // The system would add the person's own folder, where the tools keep their sign-ins.
  expect(hostedEnv('/agent', {}, 'win32')).toMatchObject({ USERPROFILE: '/agent' });
});

test('what the server can run is told with the reason for what it can’t', async () => {
  home = createStandInHome();
  for (const tool of ['claude', 'codex', 'opencode']) home.program(tool, 'exit 1');
  vi.stubEnv('IS_SANDBOX', '1');
  server = await startTestServer();
  const owner = await server.person('Owner');
  const ready = async () =>
    (await owner.call('GET', '/agent-backends')).body.backends.map(
      ({ backend, ready, reason, auth }: AgentBackendOption) => [backend, ready ? auth : reason],
    );
  expect(await ready()).toEqual([
    ['cursor', 'Cursor isn’t installed on the workspace’s server.'],
    ['claude-code', 'Add an Anthropic key in the settings first.'],
    ['codex', 'Add an OpenAI key in the settings first.'],
    ['opencode', 'free'],
  ]);
  await owner.call('POST', '/auth/anthropic-byok-key', { apiKey: 'key-0123456789abcd' });
  await owner.call('PUT', '/auth/cli-auth-mode', { provider: 'openai', mode: 'subscription' });
  expect((await ready()).slice(1)).toEqual([
    ['claude-code', 'api_key'],
    ['codex', 'Add an OpenAI key in the settings first. Background work can’t use your plan.'],
    ['opencode', 'api_key'],
  ]);
  vi.unstubAllEnvs();
});

test.each([
  ['listens for others', { host: '0.0.0.0' }],
  ['has a public address, behind a proxy', { webUrl: 'https://nuvra.example.com' }],
])('a server that %s hosts agents only when its owner wants that', async (_what, config) => {
  server = await startTestServer();
  // As if it had been started that way, which no test does.
  Object.assign(server.ctx.config, config);
  const owner = await server.person('Owner');
  const roomId = (await owner.call('POST', '/rooms', { name: 'Session' })).body.id;
  const seat = { label: 'Bolt', backend: 'opencode', runtime: 'cloud', authMode: 'server' };
  const answer = await owner.call('POST', `/rooms/${roomId}/agents`, { ...seat, repoUrl: 'https://github.com/a/b' });
  expect(answer).toMatchObject({ status: 409, body: { error: expect.stringContaining('NUVRA_HOST_AGENTS=1') } });
  expect((await owner.call('GET', '/auth/status')).body.blaxelConfigured).toBe(false);
  const { backends } = (await owner.call('GET', '/agent-backends')).body;
  expect(
    backends.every(({ ready, reason }: AgentBackendOption) => !ready && reason?.includes('NUVRA_HOST_AGENTS=1')),
  ).toBe(true);
});

test('hosted minutes are the workspace’s run time on this server within the month', async () => {
  server = await startTestServer();
  const [owner, other] = [await server.person('Owner'), await server.person('Other')];
  const at = (minutes: number) => Date.UTC(2030, 5) + minutes * 60_000;
  const insert = server.ctx.db.prepare(
    `INSERT INTO runs (id, origin, room_id, agent_id, org_id, machine_id, backend, model_id, mode, folder, session_id,
       prompt, state, started_at, ended_at) VALUES (?, '', '', '', ?, ?, '', '', '', '', '', '', '', ?, ?)`,
  );
  insert.run('last month', owner.personalId, 'host_a', at(-90), at(-60));
  insert.run('over midnight', owner.personalId, 'host_a', at(-30), at(2));
  insert.run('half a minute', owner.personalId, 'host_b', at(10), at(10.5));
  insert.run('on a laptop', owner.personalId, 'laptop', at(10), at(50));
  insert.run('elsewhere', other.personalId, 'host_c', at(10), at(50));
  insert.run('at work', owner.personalId, 'host_a', at(96), null);
  expect(hostedMinutes(server.ctx.db, owner.personalId, at(100))).toBe(7);
  expect(hostedAtWork(server.ctx.db, owner.personalId)).toBe(1);
});
