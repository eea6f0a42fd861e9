import { expect, onTestFinished, test, vi } from 'vitest';
import { startAskWorld } from '../testing/ask';

test('an agent that waits for a yes isn’t said to need nothing', async () => {
  const world = await startAskWorld();
  onTestFinished(() => world.server.close());
  const room = await world.openRoom('Packages');
  const ask = (question: string) => world.ask(world.member, question);
  await world.owner.call('PATCH', `/rooms/${room.id}/settings`, { approvalMode: 'all' });
  const { run, end } = await room.begin('Publish the package');
  const question = new AbortController();
  const asked = fetch(run.gate!.url, {
    method: 'POST',
    headers: { Authorization: `Bearer ${run.gate!.token}`, 'Content-Type': 'application/json' },
    body: JSON.stringify({ tool: 'Bash', input: { command: 'npm publish' } }),
    signal: question.signal,
  }).then(
    (answer) => answer.text(),
    () => {},
  );
  await vi.waitUntil(() => room.host.approvals.length > 0);
  const { content } = await ask('What is Bolt waiting for?');
  expect(content).toMatch(/1 thing of Bolt needs input:\s+- Publish the package/);
  question.abort();
  await asked;
  await end('Not published.');
  expect((await ask('What is Bolt waiting for?')).content).toBe('Nothing of Bolt needs input.');
});
