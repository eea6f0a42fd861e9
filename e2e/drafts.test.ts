import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { patience } from '../src/server/integrations/sessions';
import { connectApp, hubOf, teamOf } from '../src/server/testing/integrations';
import { enter, NEW_AGENT, playAgents } from '../src/server/testing/room';
import { startTestServer, type TestPerson, type TestServer } from '../src/server/testing/server';
import { type BuiltPage, buildPage } from '../test/built-page';
import { type StubMcp, startStubMcp } from '../test/stub-mcp';
import { show, TRANSCRIPT_PAGE } from '../test/transcript-page';

let server: TestServer;
let built: BuiltPage;
let post: StubMcp;
const delivered: string[] = [];
let isFull = true;
let isSilent = false;

beforeAll(async () => {
  const starting = startTestServer();
  built = await buildPage(TRANSCRIPT_PAGE, { server: starting, args: ['--disable-features=LocalNetworkAccessChecks'] });
  server = await starting;
  post = await startStubMcp([
    {
      name: 'send_mail',
      call({ to, subject }) {
        if (subject === 'Two' && isFull) throw new Error('The mailbox is full.');
        delivered.push(`${subject} to ${to.join(' and ')}`);
        return isSilent ? new Promise(() => {}) : 'Sent';
      },
    },
  ]);
});
afterAll(async () => {
  await built?.close();
  await server?.close();
  post?.stop();
});

/** A person's window on the room, which draws what their socket hears. */
async function windowOf(person: TestPerson, roomId: string) {
  const window = await enter(person, roomId);
  const page = await built.open({ start: { token: person.token } });
  window.socket.on('chat-message', () => show(page, { roomId, messages: window.messages }).catch(() => {}));
  return { page, socket: window.socket };
}

const card = (page: Page, subject: string) => page.getByRole('region', { name: `Mail: ${subject}` });

test('edited, sent all at once, retried and sent by two people together, a mail goes out again only by its own button', async () => {
  const [owner, editor] = [await server.person('Owner'), await server.person('Editor')];
  const orgId = await teamOf(owner, editor);
  // Mails from the team's own address are everybody's to edit and send.
  const team = { provider: 'plain', scope: 'org', label: 'team@example.com' };
  const { id } = await connectApp(owner, orgId, post.url, team);
  await owner.call('PATCH', `/integrations/${orgId}/connections/${id}`, { teamAccess: 'read_write' });
  const roomId = (await owner.call('POST', '/rooms', { name: 'Session', orgId })).body.id;
  const machine = await playAgents(owner, 'laptop');
  const agentId = (await owner.call('POST', `/rooms/${roomId}/agents`, { ...NEW_AGENT, machineId: machine.id })).body
    .id;
  const { page, socket } = await windowOf(owner, roomId);
  const { page: other } = await windowOf(editor, roomId);

  const prompt = machine.nextPrompt();
  socket.emit('plove-message', agentId, 'Write to them', null);
  const hub = await hubOf(await prompt);
  const prepare = (subject: string) => hub.call('plain__send_mail', { to: ['a@example.com'], subject, body: 'Hello' });
  for (const subject of ['One', 'Two', 'Three']) await prepare(subject);

  await card(page, 'One').getByText('team@example.com', { exact: true }).waitFor();
  await card(other, 'One').getByLabel('To').fill('unsent@example.com');
  await card(page, 'One').getByLabel('To').fill('b@example.com; c@example.com');
  await page.getByRole('button', { name: 'Send all (3)' }).click();
  await card(other, 'Three').getByText('Sent by Owner').waitFor();
  await card(page, 'Two').getByText('Failed: The mailbox is full.').waitFor();
  await expect.poll(() => card(other, 'One').getByLabel('To').inputValue()).toBe('b@example.com, c@example.com');
  isFull = false;
  await card(other, 'Two').getByRole('button', { name: 'Retry' }).click();
  await card(page, 'Two').getByText('Sent by Editor').waitFor();

  // Both people press at the same moment, and the service takes each mail without an answer.
  for (const subject of ['Four', 'Five']) await prepare(subject);
  isSilent = true;
  patience(server.ctx).callMs = 1000;
  let requests = 0;
  for (const each of [page, other]) {
    await each.route('**/send', async (route) => {
      requests++;
      await vi.waitUntil(() => requests > 1);
      await route.continue();
    });
    await each.getByRole('button', { name: 'Send all (2)' }).click();
  }
  for (const each of [page, other]) {
    for (const subject of ['Four', 'Five'])
      await card(each, subject)
        .getByText(/look there before/)
        .waitFor();
    await each.getByRole('button', { name: /^Send all/ }).waitFor({ state: 'detached' });
  }
  isSilent = false;
  await card(other, 'Four').getByRole('button', { name: 'Retry' }).click();
  await card(page, 'Four').getByText('Sent by Editor').waitFor();
  for (const each of [page, other]) expect(await each.getByRole('alert').allInnerTexts()).toEqual([]);

  await prepare('Six');
  await card(page, 'Six').getByRole('button', { name: 'Discard' }).click();
  await card(other, 'Six').getByText('Discarded by Owner').waitFor();
  expect(delivered.toSorted()).toEqual([
    'Five to a@example.com',
    'Four to a@example.com',
    'Four to a@example.com',
    'One to b@example.com and c@example.com',
    'Three to a@example.com',
    'Two to a@example.com',
  ]);
});
