import { join } from 'node:path';
import type { Socket } from 'socket.io-client';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { oldAnswers, type Told, writeOldData } from '../../test/old-data';
import { createStandInHome, type StandInHome } from '../../test/stand-in-home';
import { openDatabase } from './core/database';
import { githubToken } from './keys/github';
import { keyEnv } from './runs/key-env';
import { allRows, type Rows } from './testing/every-table';
import { playedAgent } from './testing/issues';
import { playMachine } from './testing/machine';
import { enter, playAgents } from './testing/room';
import { clientOf, PASSWORD, startTestServer, type TestPerson, type TestServer } from './testing/server';

const HOUR = 60 * 60_000;
const NOWHERE = 'http://127.0.0.1:9';

let home: StandInHome;
let server: TestServer;
let told: Told;
let written: Rows;
const sockets: Socket[] = [];

const signedIn = (token: string) => clientOf(server.url, token, sockets) as TestPerson;
const download = (url: string) =>
  fetch(new URL(url, server.url), { headers: { Authorization: `Bearer ${told.tokens.owner}` } });

beforeAll(async () => {
  home = createStandInHome();
  writeOldData(home.path, NOWHERE);
  const dataDir = join(home.path, 'server');
  const db = openDatabase(join(dataDir, 'server.db'));
  written = allRows(db);
  db.close();
  // Notices, links and the month's figures are meant to run out.
  vi.setSystemTime(oldAnswers(home.path, NOWHERE).at + HOUR);
  server = await startTestServer({ config: { dataDir, githubApi: NOWHERE } });
  told = oldAnswers(home.path, server.url);
});
afterAll(async () => {
  for (const socket of sockets) socket.disconnect();
  await server?.close();
  vi.useRealTimers();
  home.remove();
});

test('every row of an early version is still there as it was written', () => {
  const { db } = server.ctx;
  const now = allRows(db);
  // The skills that come with the server change with it.
  const builtIn = written.skills!.filter(({ org_id }) => !org_id).map(({ id }) => id);
  for (const [table, rows] of Object.entries(written)) {
    for (const row of rows.filter(({ id, skill_id }) => !builtIn.includes(skill_id ?? id))) {
      expect(now[table], table).toContainEqual(expect.objectContaining(row));
    }
  }
  expect(db.pragma('foreign_key_check')).toEqual([]);
});

test('all that it answered is answered still', async () => {
  const owner = signedIn(told.tokens.owner);
  for (const [path, answer] of Object.entries(told.answers)) {
    expect.soft((await owner.call('GET', path)).body, path).toMatchObject(answer);
  }
});

test('ten years on, its chats, files, keys, sign-ins and rights hold, and its agents go on', async () => {
  vi.setSystemTime(told.at + 10 * 365 * 24 * HOUR);
  await server.restart();
  const { orgId, roomId, personal, agentId, invite } = told.ids;
  const [owner, guest, leaver] = [told.tokens.owner, told.tokens.guest, told.tokens.leaver].map(signedIn);
  for (const [id, chat] of Object.entries(told.chats)) {
    expect.soft((await enter(owner!, id)).snapshot).toMatchObject(chat);
  }
  const window = await enter(owner!, roomId);
  expect(window.snapshot.openPings).toMatchObject([{ note: 'Please look at the retry' }]);
  const attached = window.messages.flatMap(({ attachments = [] }) => attachments);
  const texts = await Promise.all(attached.map(async ({ url }) => (await download(url)).text()));
  expect(texts).toEqual(['Payout failed', '# Notes']);
  expect((await download((await owner!.call('GET', `/orgs/${orgId}`)).body.org.avatarUrl)).status).toBe(200);

  expect(githubToken(server.ctx, orgId)).toBe('sample-github-token-0003');
  expect(keyEnv(server.ctx, { backend: 'claude-code', personId: '', orgId, onlyTeamKeys: true })).toMatchObject({
    ANTHROPIC_API_KEY: 'sample-team-key-0001',
  });
  const body = new URLSearchParams({ email: 'member@example.com', password: PASSWORD });
  const page = await fetch(`${server.url}/sign-in`, {
    method: 'POST',
    body,
    headers: { origin: server.url },
    redirect: 'manual',
  });
  expect(page.headers.get('set-cookie')).toBeTruthy();
  await playMachine(signedIn(told.builder.credential), told.builder.machineId);

  expect((await guest!.call('GET', `/rooms/${roomId}`)).body.myRole).toBe('viewer');
  expect((await guest!.call('GET', `/rooms/${personal}`)).status).toBeGreaterThan(400);
  expect((await leaver!.call('POST', `/orgs/invites/${invite}/join`)).status).toBe(403);
  expect((await (await server.person('Newcomer')).call('POST', `/orgs/invites/${invite}/join`)).status).toBe(200);

  const machine = await playAgents(owner!, 'laptop');
  const prompt = machine.nextPrompt();
  window.socket.emit('plove-message', agentId, 'Go on');
  const run = await prompt;
  expect(run.sessionId).toBe('conversation-1');
  // The agent was given the skill before its last change.
  expect(await playedAgent(machine, run).call('plove_read_skill', { skill: 'Release notes' })).toContain('Be short.');
});
