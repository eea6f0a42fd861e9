import { expect, onTestFinished, test, vi } from 'vitest';
import { startAskWorld } from '../testing/ask';
import { toolClientOf } from '../testing/integrations';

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
  expect(content).toContain('- Publish the package');
  question.abort();
  await asked;
  await end('Not published.');
  expect((await ask('What is Bolt waiting for?')).sources).toEqual([]);
});

test('an agent’s question ends with its session, and what somebody has done stays theirs when they leave', async () => {
  const { server, owner, member, orgId, ask, openRoom } = await startAskWorld();
  onTestFinished(() => server.close());
  await member.call('PATCH', '/auth/profile', { name: 'Mia Sand' });
  const room = await openRoom('Looks');
  const { run, end } = await room.begin('Choose a font', {}, await room.admit(member));
  const tools = await toolClientOf(run, 'plove_room');
  await tools.callTool({ name: 'plove_ask_questions', arguments: { questions: [{ question: 'With serifs?' }] } });
  await end('I asked.');
  expect((await ask(owner, 'What needs input?')).content).toContain('Choose a font');
  await owner.call('POST', `/rooms/${room.id}/archive`);
  expect((await ask(owner, 'What needs input?')).sources).toEqual([]);
  await owner.call('DELETE', `/orgs/${orgId}/members/${member.id}`);
  expect((await ask(owner, 'What did Mia do today?')).content).toMatch(
    /^Worked on by Mia Sand today \(1\):\s+- Choose a font/,
  );
});

test('what a guest did is known, and the session names the work that no person asked for', async () => {
  const { server, owner, ask, openRoom } = await startAskWorld();
  onTestFinished(() => server.close());
  const room = await openRoom('Footer');
  const window = await room.admit(await server.person('Gina'));
  await (await room.begin('Add an imprint', {}, window)).end('It has an imprint.');
  const ofGina = async () => (await ask(owner, 'What did Gina do today?')).sources.map(({ title }) => title);
  expect(await ofGina()).toEqual(['Add an imprint']);
  server.ctx.db.exec("UPDATE runs SET prompt = 'Merge these branches'");
  expect(await ofGina()).toEqual(['Footer']);
});
