import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Socket } from 'socket.io-client';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { createStandInHome, type StandInHome } from '../../../test/stand-in-home';
import { makeRemote, makeRepo } from '../../main/worker/testing/git-fixture';
import { hostedHome } from '../hosted/hosted';
import { authorsOf } from '../runs/voices';
import { startTestServer, type TestPerson, type TestServer } from '../testing/server';

let home: StandInHome;
let server: TestServer;
let owner: TestPerson;
let teammate: TestPerson;
let room: string;
let agent: string;

/** Like the real tool: signs in by hand, and notes what was said in a file of its own. */
const CLAUDE = `case "$*" in
  "auth login") touch ~/signed-in ;;
  "auth status") [ -e ~/signed-in ] && echo '{ "loggedIn": true, "authMethod": "claude.ai" }' || echo '{ "loggedIn": false }' ;;
  *)
    now() { date -u +%Y-%m-%dT%H:%M:%S.%3NZ; }
    mkdir -p ~/.claude/projects/project
    {
      echo '{"type":"user","message":{"role":"user","content":"<command-name>/model</command-name>"},"timestamp":"'$(now)'"}'
      echo '{"type":"user","message":{"role":"user","content":"'$1'"},"timestamp":"'$(now)'"}'
      echo '{"type":"user","isCompactSummary":true,"message":{"role":"user","content":"Summary"},"timestamp":"'$(now)'"}'
      echo '{"type":"user","message":{"role":"user","content":"[Request interrupted by user]"},"timestamp":"'$(now)'"}'
      echo '{"type":"assistant","message":{"model":"<synthetic>","content":"No response requested."},"timestamp":"'$(now)'"}'
      sleep 0.01
      echo '{"type":"assistant","message":{"role":"assistant","content":[{"type":"thinking","thinking":"Hm"}]},"timestamp":"'$(now)'"}'
      echo '{"type":"assistant","message":{"role":"assistant","content":[{"type":"text","text":"Yes, '$ANTHROPIC_API_KEY'"}]},"timestamp":"'$(now)'"}'
    } >> ~/.claude/projects/project/s1.jsonl
    echo answered ;;
esac`;

beforeAll(async () => {
  home = createStandInHome();
  home.program('claude', CLAUDE);
  const gitconfig = `[user]
	name = Owner
	email = owner@example.com
[url "file://${home.path}/remotes/"]
	insteadOf = https://github.com/
`;
  writeFileSync(join(home.path, '.gitconfig'), gitconfig);
  makeRemote(home.path, 'team/project', makeRepo(join(home.path, 'start'), { 'README.md': 'One\n' }));

  server = await startTestServer();
  [owner, teammate] = [await server.person('Owner'), await server.person('Teammate')];
  const orgId = (await owner.call('POST', '/orgs', { name: 'Team' })).body.org.id;
  const { code } = (await owner.call('POST', `/orgs/${orgId}/invites`, {})).body.invite;
  await teammate.call('POST', `/orgs/invites/${code}/join`);
  await owner.call('PUT', `/orgs/${orgId}/anthropic-key`, { apiKey: 'team-key-0123456789' });
  room = (await owner.call('POST', '/rooms', { name: 'Session', orgId })).body.id;
  const seat = { label: 'Agent', face: null, backend: 'claude-code', runtime: 'cloud', authMode: 'server' };
  const wanted = { ...seat, repoUrl: 'https://github.com/team/project' };
  agent = (await owner.call('POST', `/rooms/${room}/agents`, wanted)).body.id;
  mkdirSync(hostedHome(server.ctx, agent), { recursive: true });
  writeFileSync(join(hostedHome(server.ctx, agent), '.gitconfig'), gitconfig);
});
afterAll(async () => {
  await server?.close();
  home.remove();
});

const sandbox = async (method: string, what: string) =>
  (await owner.call(method, `/rooms/${room}/agents/${agent}/sandbox/${what}`)).body;

function showTerminal(socket: Socket, terminalId = 't1') {
  const terminal = { agentId: agent, terminalId };
  const seen = { text: '', state: '' };
  socket.on('sandbox-terminal-output', ({ data }) => {
    seen.text += data;
  });
  socket.on('sandbox-terminal-status', ({ state }) => {
    seen.state = state;
  });
  socket.emit('sandbox-terminal-open', { ...terminal, cols: 80, rows: 24 });
  return {
    seen,
    type: (data: string) => socket.emit('sandbox-terminal-input', { ...terminal, data: `${data}\r` }),
    close: () => socket.emit('sandbox-terminal-close', terminal),
    untilSeen: (text: string) => vi.waitFor(() => expect(seen.text).toContain(text)),
  };
}

test('all that a page asks first about an agent that the server runs waits for its checkout', async () => {
  const at = `/rooms/${room}/agents/${agent}`;
  const [files, git, auth] = await Promise.all(
    ['workspace/files?path=', 'workspace/git', 'sandbox/auth'].map((what) => owner.call('GET', `${at}/${what}`)),
  );
  expect(files!.body.entries).toEqual([expect.objectContaining({ name: 'README.md' })]);
  expect(git!.body).toMatchObject({ branch: expect.stringMatching(/^nuvra\//), changes: [] });
  expect(auth!.body).toMatchObject({ loggedIn: false });
});

test('its terminal runs on in the agent’s folder, whoever comes back to it', async () => {
  const first = showTerminal(await owner.socket({ roomId: room }));
  await vi.waitFor(() => expect(first.seen.state).toBe('open'));
  first.type('X=kept; echo "key $ANTHROPIC_API_KEY" $(cat README.md)');
  await first.untilSeen('key team-key-0123456789 One');
  first.close();

  const second = showTerminal(await teammate.socket({ roomId: room }));
  await second.untilSeen('key team-key-0123456789 One');
  second.type('echo "still $X"');
  await second.untilSeen('still kept');
});

test('a removed tab ends its shell, also one that isn’t shown, unless somebody else still shows it', async () => {
  const [mine, theirs] = [await owner.socket({ roomId: room }), await teammate.socket({ roomId: room })];
  const remove = (socket: Socket) =>
    socket.emit('sandbox-terminal-close', { agentId: agent, terminalId: 't2', end: true });
  const watched = showTerminal(theirs, 't2');
  watched.type('X=kept; echo "it $X"');
  await watched.untilSeen('it kept');
  remove(mine);
  const back = showTerminal(mine, 't2');
  back.type('echo "still $X"');
  await watched.untilSeen('still kept');

  const theirId = theirs.id!;
  theirs.disconnect();
  back.close();
  await vi.waitFor(() => expect(server.ctx.io.sockets.sockets.has(theirId)).toBe(false));
  remove(mine);
  const fresh = showTerminal(mine, 't2');
  fresh.type('echo "now [$X]"');
  await fresh.untilSeen('now []');
});

test('its git signs in as the workspace, and shows nobody the token', async () => {
  const { db, secrets } = server.ctx;
  db.prepare(
    "INSERT INTO github_connections (org_id, sealed, hint, login) SELECT org_id, ?, '', 'team' FROM rooms WHERE id = ?",
  ).run(secrets.seal('github-token-0123'), room);
  const page = showTerminal(await owner.socket({ roomId: room }), 't4');
  page.type("printf 'protocol=https\\nhost=github.com\\n\\n' | git credential fill");
  await page.untilSeen('username=x-access-token\r\npassword=[redacted]');
  page.type('exit');
  await vi.waitFor(() => expect(page.seen.state).toBe('closed'));
  db.exec('DELETE FROM github_connections');
});

test('Claude Code’s first-run wizard is marked as seen, and its other settings stay', async () => {
  const file = join(hostedHome(server.ctx, agent), '.claude.json');
  writeFileSync(file, '{"userID":"u1"}');
  const page = showTerminal(await owner.socket({ roomId: room }), 't3');
  await vi.waitFor(() => expect(page.seen.state).toBe('open'));
  expect(JSON.parse(readFileSync(file, 'utf8'))).toEqual({ userID: 'u1', hasCompletedOnboarding: true });
});

test('people sign the agent’s tool in, and bring what was said there into the chat once', async () => {
  const status = { mode: 'api_key', loggedIn: false, loginCommand: 'claude auth login' };
  expect(await sandbox('GET', 'auth')).toEqual(status);
  const page = showTerminal(await owner.socket({ roomId: room }));
  page.type(`${status.loginCommand} && claude Really`);
  await page.untilSeen('answered');
  expect(await sandbox('GET', 'auth')).toEqual({ ...status, loggedIn: true, method: 'claude.ai' });

  expect(await sandbox('POST', 'terminal-sync')).toEqual({ imported: 2 });
  expect(await sandbox('POST', 'terminal-sync')).toEqual({ imported: 0 });
  const { messages } = (await owner.call('GET', `/rooms/${room}/export`)).body;
  expect(messages).toMatchObject([
    { agentId: agent, role: 'user', content: 'Really', senderName: 'Owner' },
    { agentId: agent, role: 'assistant', content: 'Yes, [redacted]' },
  ]);
  expect(authorsOf(server.ctx.db, messages[1].id)).toEqual([owner.id]);
});

test('on Windows the sign-in is asked of npm’s command files', async () => {
  home.program('claude.cmd', `echo '{ "loggedIn": true, "authMethod": "a command file" }'`);
  const platform = vi.spyOn(process, 'platform', 'get').mockReturnValue('win32');
  expect(await sandbox('GET', 'auth')).toMatchObject({ loggedIn: true, method: 'a command file' });
  platform.mockRestore();
});

test('a stopped agent has no terminal any more', async () => {
  const page = showTerminal(await owner.socket({ roomId: room }));
  await page.untilSeen('answered');
  await owner.call('POST', `/rooms/${room}/agents/${agent}/stop`);
  await vi.waitFor(() => expect(page.seen.state).toBe('closed'));
  expect((await sandbox('GET', 'auth')).error).toBe('Agent was stopped.');
});
