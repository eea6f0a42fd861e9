import { afterAll, expect, test, vi } from 'vitest';
import { createStandInHome, type StandInHome } from '../../../test/stand-in-home';
import { playAgents } from '../testing/room';
import { startTestServer, type TestServer } from '../testing/server';
import { usualAgent } from './usual-agent';

let server: TestServer;
let home: StandInHome;
afterAll(async () => {
  await server?.close();
  home?.remove();
});

test('a free model on the server works only where no machine of the person has a tool', async () => {
  home = createStandInHome();
  home.program('opencode', 'exit 1');
  server = await startTestServer();
  const owner = await server.person('Owner');
  const usual = () => usualAgent(server.ctx, owner, owner.personalId);
  const { socket } = await playAgents(owner, 'laptop');
  const tools = [{ id: 'codex', label: 'Codex', installed: true }];
  server.ctx.db.prepare("UPDATE machines SET agents = ? WHERE id = 'laptop'").run(JSON.stringify(tools));
  expect(await usual()).toEqual({ backend: 'codex', machineId: 'laptop' });
  socket.disconnect();
  await vi.waitFor(async () => expect(await usual()).toEqual({ backend: 'opencode', machineId: null }));
});
