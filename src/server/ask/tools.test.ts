import { afterAll, expect, test } from 'vitest';
import { type AskRoom, startAskWorld } from '../testing/ask';
import { playedAgent } from '../testing/issues';

const world = await startAskWorld();
afterAll(() => world.server.close());

async function listedIn(room: AskRoom): Promise<string> {
  const { run, end } = await room.begin('Draft a short weekly update');
  const answer = await playedAgent(world.machine, run).call('plove_list_finished_work', {});
  await end('Drafted.');
  return answer;
}

test('an agent learns what was finished, as far as everybody in its room may read it', async () => {
  const [own, other, secret, visited] = [
    await world.openRoom('Own'),
    await world.openRoom('Other'),
    await world.openRoom('Secret', 'private'),
    await world.openRoom('Visited'),
  ];
  await visited.admit(await world.server.person('Guest'));
  await (await other.begin('Speed up the search page')).end('The search answers in 40 ms.');
  await (await secret.begin('Prepare the takeover offer')).end('The takeover offer is ready.');
  const { id: threadId } = await other.post('Between us', { offRecord: true });
  await (await other.begin('Check the salary table', { origin: 'space', threadId })).end('The salary table is right.');

  const answer = await listedIn(own);
  expect(answer).toContain('Agent run, Owner: Speed up the search page — The search answers in 40 ms.');
  expect(answer).not.toMatch(/takeover|salary/);
  expect(await listedIn(visited)).toMatch(/^Nothing was finished .* guest/);

  await world.set({ enabled: false });
  expect(await listedIn(own)).toContain('switched off');
});
