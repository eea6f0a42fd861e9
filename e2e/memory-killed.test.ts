import { join } from 'node:path';
import type { Socket } from 'socket.io-client';
import { expect, onTestFinished, test, vi } from 'vitest';
import { editOf } from '../src/server/testing/memory';
import { enter, NEW_AGENT, playAgents } from '../src/server/testing/room';
import { clientOf, type TestPerson } from '../src/server/testing/server';
import { createStandInHome } from '../test/stand-in-home';
import { startStubModel } from '../test/stub-model.mjs';
import { startServerProcess } from './server-process';

test('a finished run is learned once, though the server is killed while it learns and again after', async () => {
  const home = createStandInHome();
  const model = await startStubModel(undefined, () => new Promise(() => {}));
  vi.stubEnv('ASK_NUVRA_OPENAI_API_KEY', 'model-key');
  vi.stubEnv('NUVRA_OPENAI_API', model.url);
  const server = await startServerProcess(join(home.path, 'server'));
  const sockets: Socket[] = [];
  onTestFinished(() => {
    for (const socket of sockets) socket.disconnect();
    server.stop();
    model.stop();
    home.remove();
    vi.unstubAllEnvs();
  });
  const owner = clientOf(server.url, server.token, sockets) as TestPerson;
  const machine = await playAgents(owner, 'laptop');
  const roomId = (await owner.call('POST', '/rooms', { name: 'Payouts' })).body.id;
  const agent = (await owner.call('POST', `/rooms/${roomId}/agents`, { ...NEW_AGENT, machineId: machine.id })).body;
  (await enter(owner, roomId)).socket.emit('plove-message', agent.id, 'Fix the payout retries', null);
  const run = await vi.waitUntil(() => machine.prompts[0]);
  machine.say(run, editOf('a.ts'), { kind: 'assistant_final', text: 'Fixed.' }, { kind: 'done', result: 'Fixed.' });
  await vi.waitUntil(() => model.sideRequests.length === 1);
  const memories = async () => (await owner.call('GET', '/brain/personal/memories')).body.memories;

  await server.kill();
  model.play(undefined, 'Nonsense');
  await server.startAgain();
  await vi.waitFor(async () => expect(await memories()).toHaveLength(1));
  await server.kill();
  await server.startAgain();
  await vi.waitFor(async () => expect(await memories()).toMatchObject([{ title: 'Fix the payout retries' }]));
  expect(model.sideRequests).toHaveLength(1);
});
