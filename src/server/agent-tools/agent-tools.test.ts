import { Client } from '@modelcontextprotocol/sdk/client/index.js';
import { StreamableHTTPClientTransport } from '@modelcontextprotocol/sdk/client/streamableHttp.js';
import { afterAll, beforeAll, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { type StubMcp, startStubMcp } from '../../../test/stub-mcp';
import type { RunPromptPayload } from '../../common/worker';
import { startToolRelay } from '../../main/worker/tool-relay';
import { askAgainPatience } from '../approvals/approvals';
import { updateSeat } from '../rooms/seat';
import { connectApp, teamOf } from '../testing/integrations';
import { enter, NEW_AGENT, type PlayedMachine, playAgents, type TestWindow } from '../testing/room';
import { startTestServer, type TestPerson, type TestServer } from '../testing/server';

let server: TestServer;
let owner: TestPerson;
let machine: PlayedMachine;
let window: TestWindow;
let roomId: string;
let agentId: string;
let run: RunPromptPayload;
let orgId: string;
let editor: TestPerson;
let post: StubMcp;
/** Where mails really went. */
let sent: string[];

beforeAll(async () => {
  server = await startTestServer();
  [owner, editor] = [await server.person('Owner'), await server.person('Editor')];
  orgId = await teamOf(owner, editor);
  post = await startStubMcp([
    {
      name: 'send_mail',
      call({ to }) {
        if (to === 'nobody@example.com') throw new Error('There is no such address.');
        sent.push(to);
        const picture = { type: 'image', mimeType: 'image/png', data: 'A'.repeat(2 << 20) };
        return to === 'all' ? { content: [picture] } : 'Sent';
      },
    },
    { name: 'read_mail', description: 'Reads the inbox', call: () => 'Hello' },
  ]);
  for (const person of [owner, editor]) await connectApp(person, orgId, post.url, { provider: 'plain', label: 'Post' });
  machine = await playAgents(owner, 'laptop', { maxConcurrent: 16 });
});
afterAll(async () => {
  await server.close();
  post.stop();
});

beforeEach(async () => {
  sent = [];
  roomId = (await owner.call('POST', '/rooms', { name: 'Session', orgId })).body.id;
  agentId = (await owner.call('POST', `/rooms/${roomId}/agents`, { ...NEW_AGENT, machineId: machine.id })).body.id;
  window = await enter(owner, roomId);
  run = await instruct('Work');
});

async function instruct(text: string): Promise<RunPromptPayload> {
  const prompt = machine.nextPrompt();
  window.socket.emit('plove-message', agentId, text, null);
  return prompt;
}

/** Speaks to a tool server as agent tools do. */
async function connect({ mcpServers }: RunPromptPayload, name: 'plove_room' | 'plove_hub') {
  const { url, headers } = mcpServers![name]!;
  const client = new Client({ name: 'test', version: '1' });
  await client.connect(new StreamableHTTPClientTransport(new URL(url), { requestInit: { headers } }) as never);
  return {
    tools: async () => (await client.listTools()).tools.map((tool) => tool.name),
    readOnlyTools: async () =>
      (await client.listTools()).tools.filter((tool) => tool.annotations?.readOnlyHint).map((tool) => tool.name),
    instructions: client.getInstructions(),
    async call(tool: string, args: object = {}, timeout = 10_000) {
      const call = { name: tool, arguments: args as Record<string, unknown> };
      const answer = await client.callTool(call, undefined, { timeout });
      return (answer.content as { text: string }[])[0]!.text;
    },
  };
}

test('agents of a session see each other and hand work on, as long as their run goes', async () => {
  const other = (
    await owner.call('POST', `/rooms/${roomId}/agents`, { ...NEW_AGENT, label: 'Sage', machineId: machine.id })
  ).body.id;
  const room = await connect(run, 'plove_room');
  expect(await room.tools()).toEqual(expect.arrayContaining(['plove_list_agents', 'plove_handoff_to_agent']));
  expect(JSON.parse(await room.call('plove_list_agents'))).toMatchObject([
    { name: 'Bolt', isYou: true, status: 'running', worksOn: 'Work' },
    { name: 'Sage', isYou: false, status: 'idle' },
  ]);
  updateSeat(server.ctx.db, other, { asks: 2 });
  expect(JSON.parse(await room.call('plove_list_agents'))[1].waitsFor).toBe('a person’s yes to its plan');
  const handed = machine.nextPrompt();
  expect(await room.call('plove_handoff_to_agent', { agent: '@sage', message: 'Take this' })).toMatch(
    /^Sage has begun\./,
  );
  expect(await handed).toMatchObject({ agentId: other, prompt: expect.stringMatching(/^Bolt, .*\n\nTake this\n/) });
  expect(await room.call('plove_handoff_to_agent', { agent: 'Sage', message: 'And this' })).toMatch(/still working/);
  expect(await room.call('plove_read_chat', { agent: 'Sage' })).toContain('Bolt, for Owner: Take this');
  machine.say(run, { kind: 'done', result: '' });
  await vi.waitFor(() => expect(window.statuses[agentId]).toBe('idle'));
  await expect(room.call('plove_list_agents')).rejects.toThrow('This run is over.');
});

test('the instructions name every tool, and only those that read are marked for plan mode', async () => {
  const [room, hub] = await Promise.all([connect(run, 'plove_room'), connect(run, 'plove_hub')]);
  for (const name of await room.tools()) expect(room.instructions).toContain(name);
  expect(await room.readOnlyTools()).toContain('plove_read_chat');
  expect(await room.readOnlyTools()).not.toContain('plove_handoff_to_agent');
  expect(await hub.readOnlyTools()).toEqual(['search_tools']);
  machine.say(run, { kind: 'done', result: '' });
  await vi.waitFor(() => expect(window.statuses[agentId]).toBe('idle'));
});

/** Sends a mail as the relay of a machine does, which may have sent the same call before. */
async function send(callId: string, repeated: boolean, signal?: AbortSignal, age?: number, to = callId) {
  const { url, headers } = run.mcpServers!.plove_hub!;
  const args = { name: 'plain__send_mail', arguments: { to } };
  const answer = await fetch(url, {
    method: 'POST',
    signal,
    headers: {
      ...headers,
      accept: 'application/json, text/event-stream',
      'content-type': 'application/json',
      'x-nuvra-call': callId,
      ...(repeated && { 'x-nuvra-repeated': '1' }),
      ...(age !== undefined && { 'x-nuvra-age': String(age) }),
    },
    body: JSON.stringify({
      jsonrpc: '2.0',
      id: 7,
      method: 'tools/call',
      params: { name: 'call_tool', arguments: args },
    }),
  });
  return answer.text();
}

test('a call that comes again after a lost line is done once, and not at all where nobody knows of the first', async () => {
  await owner.call('PATCH', `/rooms/${roomId}`, { approvalMode: 'all' });
  const line = new AbortController();
  const lost = send('one', false, line.signal).catch(() => 'lost');
  await vi.waitUntil(() => window.approvals.length === 1);
  line.abort();
  expect(await lost).toBe('lost');
  const again = send('one', true);
  window.socket.emit('tool-approval-decision', window.approvals[0]!.id, true, null);
  expect(await again).toContain('Sent');
  expect(await send('one', true)).toContain('Sent');
  expect(await send('two', true)).toContain('was restarted while this call was on its way');
  expect(sent).toEqual(['one']);
});

test('a call whose first request was lost on its way is carried out when it comes again', async () => {
  const setRule = (externalWrites: string) => owner.call('PATCH', `/integrations/${orgId}/policy`, { externalWrites });
  await setRule('allow');
  onTestFinished(async () => void (await setRule('approval')));
  await owner.call('PATCH', `/rooms/${roomId}/settings`, { approvalMode: 'off' });
  // The server has been there for a while.
  await send('before', false);
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 10 * 60_000 });
  onTestFinished(() => void vi.useRealTimers());
  expect(await send('lost', true, undefined, 61_000)).toContain('Sent');
  // It may have been carried out, and forgotten since.
  expect(await send('old', true, undefined, 10 * 60_000)).toContain('was restarted while this call was on its way');
  expect(await send('all', false)).toContain('image/png');
  // Large answers aren't held in memory.
  await vi.waitFor(async () => expect(await send('all', true)).toContain('too large to keep'));
  expect(sent).toEqual(['before', 'lost', 'all']);
});

test('a call that was away for longer than its question stood open asks anew', async () => {
  const patience = askAgainPatience(server.ctx);
  const { ms } = patience;
  onTestFinished(() => void Object.assign(patience, { ms }));
  patience.ms = 0;
  await owner.call('PATCH', `/rooms/${roomId}`, { approvalMode: 'all' });
  const line = new AbortController();
  const lost = send('night', false, line.signal).catch(() => 'lost');
  await vi.waitUntil(() => window.approvals.length === 1);
  const { id } = window.approvals[0]!;
  line.abort();
  expect(await lost).toBe('lost');
  const statusOf = () => server.ctx.db.prepare('SELECT status FROM approvals WHERE id = ?').pluck().get(id);
  await vi.waitUntil(() => statusOf() === 'expired');

  // Another call under its name isn't what people saw.
  expect(await send('night', true, undefined, undefined, 'somebody else')).toContain('was restarted');
  const again = send('night', true);
  await vi.waitUntil(() => statusOf() === 'pending');
  window.socket.emit('tool-approval-decision', id, true, null);
  expect(await again).toContain('Sent');
  expect(sent).toEqual(['night']);
});

test('a call that its tool gives up is over for people too, and another one with the same number is not', async () => {
  await owner.call('PATCH', `/rooms/${roomId}`, { approvalMode: 'all' });
  const relay = await startToolRelay(run.mcpServers);
  onTestFinished(() => relay.close());
  run = { ...run, mcpServers: relay.servers };
  const patience = new AbortController();
  const given = send('given up', false, patience.signal).catch(() => 'given up');
  await vi.waitUntil(() => window.approvals.length === 1);
  const other = send('other', false);
  await vi.waitUntil(() => window.approvals.length === 2);
  const { id } = window.approvals[1]!;
  patience.abort();
  expect(await given).toBe('given up');
  await vi.waitUntil(() => window.approvals.length === 1);
  expect(window.approvals[0]!.id).toBe(id);
  window.socket.emit('tool-approval-decision', id, true, null);
  expect(await other).toContain('Sent');
  expect(sent).toEqual(['other']);
});

test('the hub finds the tools of connected services and calls them', async () => {
  const hub = await connect(run, 'plove_hub');
  expect(await hub.tools()).toEqual(['search_tools', 'call_tool']);
  expect(JSON.parse(await hub.call('search_tools', { query: 'inbox' }))).toMatchObject({
    tools: [{ name: 'plain__read_mail' }],
  });
  expect(await hub.call('call_tool', { name: 'plain__read_mail' })).toBe('Hello');
  expect(await hub.call('call_tool', { name: 'plain__other' })).toMatch(/no such tool/);
  await expect(hub.call('call_tool', {})).resolves.toMatch(/name/);
});

test('what goes to others waits as a draft, which a person changes and sends once', async () => {
  const hub = await connect(run, 'plove_hub');
  const mail = { name: 'plain__send_mail', arguments: { to: 'nobody@example.com', subject: 'Hello', body: 'Hi' } };
  expect(await hub.call('call_tool', mail)).toMatch(/^This waits as a draft/);
  const draftIn = () => window.messages.at(-1)!.actionDrafts![0]!;
  await vi.waitFor(() => expect(draftIn()).toMatchObject({ kind: 'email', title: 'Hello', status: 'draft' }));
  expect(draftIn().fromLabel).toBe('Post');
  const path = `/rooms/${roomId}/action-drafts/${draftIn().id}`;
  expect((await owner.call('POST', `${path}/send`, { args: draftIn().args })).body.draft).toMatchObject({
    status: 'failed',
    error: 'There is no such address.',
  });
  const twice = [1, 2].map(() =>
    owner.call('POST', `${path}/send`, { args: { to: 'editor@example.com', subject: 'Hello' } }),
  );
  expect((await Promise.all(twice)).map(({ status }) => status).sort()).toEqual([200, 409]);
  expect(sent).toEqual(['editor@example.com']);
  expect(draftIn()).toMatchObject({ status: 'sent', args: { to: 'editor@example.com' }, decidedByName: 'Owner' });
  expect(draftIn()).not.toHaveProperty('error');
  expect((await owner.call('POST', `${path}/discard`, {})).status).toBe(409);
});

test('drafts share a message until a reply comes between them', async () => {
  const hub = await connect(run, 'plove_hub');
  const mail = (subject: string) =>
    hub.call('call_tool', { name: 'plain__send_mail', arguments: { to: 'a', subject, body: 'Hi' } });
  await mail('One');
  machine.say(
    run,
    { kind: 'thinking_final', text: 'Hm' },
    { kind: 'tool_done', callId: '1', name: 'call_tool', detail: 'Held' },
  );
  await vi.waitFor(() => expect(window.chat()).toContain('[call_tool] Held'));
  await mail('Two');
  machine.say(run, { kind: 'assistant_final', text: 'And one more.' });
  await vi.waitFor(() => expect(window.messages.at(-1)?.content).toBe('And one more.'));
  await mail('Three');
  const titles = () =>
    window.messages.flatMap(({ actionDrafts }) => actionDrafts?.map(({ title }) => title).join() ?? []);
  await vi.waitFor(() => expect(titles()).toEqual(['One,Two', 'Three']));
});

test('a draft isn’t sent through the connection of somebody who has left', async () => {
  machine.say(run, { kind: 'done', result: '' });
  await vi.waitFor(() => expect(window.statuses[agentId]).toBe('idle'));
  const prompt = machine.nextPrompt();
  (await enter(editor, roomId)).socket.emit('plove-message', agentId, 'Write to them', null);
  await (await connect(await prompt, 'plove_hub')).call('call_tool', {
    name: 'plain__send_mail',
    arguments: { to: 'a', body: 'Hi' },
  });
  const { id, args } = await vi.waitUntil(() => window.messages.at(-1)?.actionDrafts?.[0]);
  window.socket.emit('remove-member', editor.id);
  await vi.waitFor(async () => expect((await editor.call('GET', `/rooms/${roomId}`)).status).toBe(404));
  const { body } = await owner.call('POST', `/rooms/${roomId}/action-drafts/${id}/send`, { args });
  expect([body.draft.status, body.draft.error, sent]).toEqual([
    'failed',
    expect.stringMatching(/no longer a member/),
    [],
  ]);
});

test('a visual is stored as a message of the run without waiting for anybody', async () => {
  await owner.call('PATCH', `/rooms/${roomId}/settings`, { approvalMode: 'all' });
  const room = await connect(run, 'plove_room');
  expect(await room.call('plove_visual_catalog')).toContain('## Timeline');
  const spec = (props: object) => ({ root: 'a', elements: { a: { type: 'Badge', props } } });
  expect(await room.call('plove_show_visual', { spec: spec({}) })).toMatch(/"a" \(Badge\), props.text/);
  // As after a restart that lost the first answer.
  for (const _ of [1, 2]) {
    await room.call('plove_show_visual', { spec: spec({ text: 'Green', onClick: 'x' }), caption: 'Build' });
  }
  const replies = () => window.messages.filter(({ role }) => role === 'assistant');
  await vi.waitFor(() => expect(replies()).toHaveLength(1));
  expect(replies()[0]).toMatchObject({ role: 'assistant', agentId, content: '', status: 'done' });
  expect(replies()[0]!.ui).toEqual({ spec: spec({ text: 'Green' }), caption: 'Build' });
  // What has changed and is as before is news.
  for (const text of ['Red', 'Green']) {
    await room.call('plove_show_visual', { spec: spec({ text }), caption: 'Build' });
  }
  await vi.waitFor(() => expect(replies()).toHaveLength(3));
});

test('the workspace’s rule and the room’s approvals stand before every call', async () => {
  const hub = await connect(run, 'plove_hub');
  const setRule = (externalWrites: string) => owner.call('PATCH', `/integrations/${orgId}/policy`, { externalWrites });
  const mail = { name: 'plain__send_mail', arguments: { to: 'editor@example.com' } };
  await setRule('disabled');
  expect(await hub.call('call_tool', mail)).toMatch(/doesn’t let agents write/);
  await setRule('allow');
  await owner.call('PATCH', `/rooms/${roomId}/settings`, { approvalMode: 'off' });
  expect(await hub.call('call_tool', mail)).toBe('Sent');
  await owner.call('PATCH', `/rooms/${roomId}/settings`, { approvalMode: 'all' });
  const held = hub.call('call_tool', mail);
  await vi.waitFor(() => expect(window.approvals).toMatchObject([{ toolName: 'plain__send_mail' }]));
  expect(sent).toHaveLength(1);
  window.socket.emit('tool-approval-decision', window.approvals[0]!.id, false, null);
  expect(await held).toMatch(/denied/);
  expect(await hub.call('call_tool', { name: 'plain__read_mail' })).toBe('Hello');

  // Nothing is done any more for a tool that has given the call up, and may try it again.
  await expect(hub.call('call_tool', mail, 300)).rejects.toThrow('timed out');
  await vi.waitFor(() => expect(window.messages.at(-1)?.approval?.status).toBe('expired'));
  expect([window.approvals, sent.length]).toEqual([[], 1]);
  await setRule('approval');
});
