import { mkdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { createStandInHome, type StandInHome } from '../../../test/stand-in-home';
import { forgetGithubToken } from '../../main/worker/git-credentials';
import { startTestMachine, type TestMachine } from '../testing/machine';
import { enter, NEW_AGENT } from '../testing/room';
import { startTestServer, type TestPerson, type TestServer } from '../testing/server';

let home: StandInHome;
let server: TestServer;
let owner: TestPerson;
let laptop: TestMachine;
beforeAll(async () => {
  home = createStandInHome();
  server = await startTestServer();
  owner = await server.person('Owner');
  laptop = await startTestMachine(server, owner);
});
afterAll(async () => {
  await laptop?.stop();
  await server?.close();
  home.remove();
});

test('an agent’s own git is signed in as its workspace, also after the computer has forgotten the token', async () => {
  const { ctx } = server;
  const folder = join(home.path, 'work');
  mkdirSync(folder);
  const ask = "printf 'protocol=https\\nhost=github.com\\n\\n' | git credential fill | sed -n s/^password=//p";
  home.program('claude', `${ask} > password; echo '{"type":"result","result":"Done"}'`);

  async function passwordIn(name: string): Promise<string> {
    const orgId = (await owner.call('POST', '/orgs', { name })).body.org.id;
    ctx.db
      .prepare("INSERT INTO github_connections (org_id, sealed, hint, login) VALUES (?, ?, '', 'team')")
      .run(orgId, ctx.secrets.seal(`token-of-${name}`));
    const roomId = (await owner.call('POST', '/rooms', { name: 'Session', orgId })).body.id;
    const wanted = { ...NEW_AGENT, machineId: laptop.id, repoPath: folder };
    const agentId = (await owner.call('POST', `/rooms/${roomId}/agents`, wanted)).body.id;
    const window = await enter(owner, roomId);
    window.socket.emit('plove-message', agentId, 'Push it', null);
    await vi.waitFor(() => expect(window.chat()).toEqual(['Owner: Push it', 'Done']));
    return readFileSync(join(folder, 'password'), 'utf8').trim();
  }

  expect(await passwordIn('platform')).toBe('token-of-platform');
  await forgetGithubToken();
  expect(await passwordIn('payouts')).toBe('token-of-payouts');
});
