import { afterAll, beforeAll, expect, test } from 'vitest';
import { NEW_AGENT, playAgents } from '../testing/room';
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
