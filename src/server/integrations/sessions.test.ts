import { afterAll, beforeAll, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { type StubMcp, startStubMcp } from '../../../test/stub-mcp';
import { connectApp, hubOf, teamOf, textOf } from '../testing/integrations';
import { enter, NEW_AGENT, playAgents } from '../testing/room';
import { startTestServer, type TestPerson, type TestServer } from '../testing/server';
import { patience } from './sessions';

let server: TestServer;
let owner: TestPerson;
let member: TestPerson;
let orgId: string;
let browser: StubMcp;
let machines = 0;

const GONE = /^Linear had to be opened anew .* is gone\.\n/;

beforeAll(async () => {
  server = await startTestServer();
  [owner, member] = [await server.person('Owner'), await server.person('Member')];
});
afterAll(() => server.close());
beforeEach(async () => {
  orgId = await teamOf(owner, member);
  browser = await startStubMcp([
    { name: 'get_page', call: (_, state) => state.page ?? 'No page is open' },
    {
      name: 'open_page',
      call({ page }, state) {
        state.page = page;
        return `Opened ${page}`;
      },
    },
    { name: 'send_message', call: () => 'Sent' },
    { name: 'get_stuck', call: () => new Promise(() => {}) },
  ]);
  browser.sessions = new Map();
  const { id } = await connectApp(owner, orgId, browser.url, { scope: 'org' });
  await owner.call('PATCH', `/integrations/${orgId}/connections/${id}`, { teamAccess: 'read_write' });
  await owner.call('PATCH', `/integrations/${orgId}/policy`, { externalWrites: 'allow' });
  return browser.stop;
});

/** An agent of this person in a private session of theirs, unless another visibility is given. */
async function startAgent(person: TestPerson, approvalMode = 'off', visibility = 'private') {
  const machine = await playAgents(person, `desk-${++machines}`);
  const roomId: string = (await person.call('POST', '/rooms', { name: 'Session', orgId, controlMode: 'open' })).body.id;
  await person.call('PATCH', `/rooms/${roomId}/settings`, { approvalMode, visibility });
  const { id } = (await person.call('POST', `/rooms/${roomId}/agents`, { ...NEW_AGENT, machineId: machine.id })).body;
  const window = await enter(person, roomId);
  onTestFinished(() => void [machine.socket.disconnect(), window.socket.disconnect()]);
  /** Has the agent go on in its conversation, and answers how it uses the browser. */
  async function work(
    ask: () => unknown = () => window.socket.emit('plove-message', id, 'Work', null),
    sessionId = 'conversation',
  ) {
    const prompt = machine.nextPrompt();
    ask();
    const run = await prompt;
    machine.say(run, { kind: 'session', sessionId });
    const hub = await hubOf(run);
    const use = (name: string, args = {}) => hub.call(`linear__${name}`, args).then(textOf);
    const end = async () => {
      machine.say(run, { kind: 'done', result: '' });
      await vi.waitUntil(() => window.statuses[id] === 'idle');
    };
    return { use, end, open: (page: string) => use('open_page', { page }), page: () => use('get_page') };
  }
  return { id, roomId, window, work };
}

test('each agent’s conversation has the browser to itself, over several runs', async () => {
  const [first, second] = [await startAgent(owner), await startAgent(member)];
  const [hers, his] = [await first.work(), await second.work()];
  await hers.open('Salaries');
  expect(await his.page()).toBe('No page is open');
  await his.open('News');
  expect([await hers.page(), await his.page()]).toEqual(['Salaries', 'News']);
  await hers.end();
  const next = await first.work();
  expect(await next.page()).toBe('Salaries');
  await next.end();

  // Nothing is gone for an agent that has begun a new conversation.
  first.window.socket.emit('plove-message', first.id, '/clear', null);
  await vi.waitUntil(() => first.window.chat().some((line) => line.includes('New conversation')));
  expect(await (await first.work()).page()).toBe('No page is open');
});

test('an automation that works apart from a session’s talk has a browser of its own, also there', async () => {
  const { id, roomId, window, work } = await startAgent(owner, 'off', 'team');
  const theirs = (await enter(member, roomId)).socket;
  onTestFinished(() => void theirs.disconnect());
  const asked = () => theirs.emit('plove-message', id, 'Look', null);
  const talk = await work(asked);
  await talk.open('News');
  await talk.end();
  const wanted = { orgId, prompt: 'Pay', mode: 'auto', backend: 'claude-code', modelId: 'auto', actions: [] };
  const place = { roomId, roomAgentId: id, machineId: null, triggers: [{ kind: 'manual', enabled: true }] };
  const { automation } = (await owner.call('POST', '/automations', { ...wanted, ...place })).body;
  const apart = await work(() => owner.call('POST', `/automations/${automation.id}/run`, {}), 'apart');
  // Its conversation has its name by now.
  await vi.waitUntil(() => server.ctx.db.prepare("SELECT 1 FROM runs WHERE session_id = 'apart'").get());
  expect(await apart.page()).toBe('No page is open');
  await apart.open('Salaries');
  await apart.end();
  expect(await (await work(asked)).page()).toBe('News');
  expect(window.errors).toEqual([]);
});

test('a session lasts while a card waits, however long, and ends some time after its run', async () => {
  const { window, work } = await startAgent(owner, 'all');
  const limit = vi.spyOn(patience(server.ctx), 'idleMs', 'get').mockReturnValue(20);
  onTestFinished(() => limit.mockRestore());
  const agent = await work();
  const looks = () => limit.mock.calls.length;
  expect(await agent.page()).toBe('No page is open');
  const [session] = [...browser.sessions!.keys()].slice(-1);
  const held = agent.open('Invoices');
  const card = await vi.waitUntil(() => window.approvals[0]);
  const before = looks();
  await vi.waitUntil(() => looks() > before + 3);
  window.socket.emit('tool-approval-decision', card.id, true, null);
  expect(await held).toBe('Opened Invoices');
  expect(await agent.page()).toBe('Invoices');
  expect(browser.sessions!.has(session!)).toBe(true);
  await agent.end();
  await vi.waitUntil(() => !browser.sessions!.has(session!));

  const next = await work();
  expect(await next.page()).toMatch(GONE);
  expect(await next.page()).toBe('No page is open');
});

test.each([
  ['the browser was restarted', () => browser.sessions!.clear()],
  ['this server was restarted', () => server.restart()],
])('the agent is told once that its page is gone after %s', async (_, lose) => {
  const agent = await (await startAgent(owner)).work();
  await agent.open('Invoices');
  await lose();
  expect(await agent.page()).toMatch(GONE);
  expect(await agent.page()).toBe('No page is open');
});

test('a draft that a person sends doesn’t take the news from its agent', async () => {
  const { roomId, window, work } = await startAgent(owner);
  const agent = await work();
  await agent.open('Invoices');
  await owner.call('PATCH', `/integrations/${orgId}/policy`, { externalWrites: 'approval' });
  await agent.use('send_message', { text: 'Hello' });
  const draft = await vi.waitUntil(() => window.messages.flatMap((each) => each.actionDrafts ?? [])[0]);
  browser.sessions!.clear();
  const { body } = await owner.call('POST', `/rooms/${roomId}/action-drafts/${draft.id}/send`, { args: draft.args });
  expect(body.draft.status).toBe('sent');
  expect(await agent.page()).toMatch(GONE);
});

test('one call that is given up takes nothing else along; a server that hangs gets a new session', async () => {
  const agent = await (await startAgent(owner)).work();
  await agent.open('Invoices');
  const limit = vi.spyOn(patience(server.ctx), 'callMs', 'get').mockReturnValue(300);
  onTestFinished(() => limit.mockRestore());
  expect(await agent.use('get_stuck')).toMatch(/in time/);
  expect(await agent.page()).toBe('Invoices');
  await agent.use('get_stuck');
  await agent.use('get_stuck');
  expect(await agent.page()).toMatch(GONE);
});
