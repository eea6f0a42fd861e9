import type { ServerResponse } from 'node:http';
import { afterAll, beforeAll, beforeEach, describe, expect, onTestFinished, test, vi } from 'vitest';
import { type StubMcp, startStubMcp } from '../../../test/stub-mcp';
import { type StubSlack, startStubSlack } from '../../../test/stub-slack';
import type { IntegrationAuditEntry } from '../../common/integrations';
import { connectApp, hubOf, teamOf, textOf, toolClientOf } from '../testing/integrations';
import { enter, NEW_AGENT, playAgents } from '../testing/room';
import { nextEvent, startTestServer, type TestPerson, type TestServer } from '../testing/server';
import { addAuditEntry, whileWaiting } from './audit';
import { callOutsideTool, type OutsideCaller, recordCall } from './call';
import { integrationMigrations } from './schema';
import { patience } from './sessions';

let server: TestServer;
let owner: TestPerson;
let lender: TestPerson;
let orgId: string;
let stub: StubMcp;
let slack: StubSlack;
let machines = 0;

const READ = 'linear__list_issues';
const WRITE = 'linear__create_issue';
const COMMENT = 'linear__create_comment';
const SCHEMA = {
  type: 'object',
  properties: { id: { $ref: '#/$defs/id' } },
  $defs: { id: { type: 'string' } },
  'x-own': 1,
};

beforeAll(async () => {
  slack = await startStubSlack();
  server = await startTestServer({ config: { slackWebhookUrl: `${slack.url}/team` } });
  [owner, lender] = [await server.person('Owner'), await server.person('Lender')];
});
afterAll(async () => {
  await server.close();
  slack.stop();
});
beforeEach(async () => {
  orgId = await teamOf(owner, lender);
  stub = await startStubMcp([
    { name: 'list_issues', inputSchema: SCHEMA },
    { name: 'create_issue' },
    { name: 'create_comment' },
  ]);
  return stub.stop;
});

const api = async (who: TestPerson, method: string, path: string, body?: object) =>
  (await who.call(method, `/integrations/${orgId}${path}`, body)).body;
const setPolicy = (patch: object) => api(owner, 'PATCH', '/policy', patch);
const audit = async (): Promise<IntegrationAuditEntry[]> => (await api(owner, 'GET', '/audit')).audit.reverse();
const outcomes = async () => (await audit()).map(({ outcome }) => outcome).join(' ');
const tokensSent = () => stub.calls.map(({ authorization }) => authorization!.replace('Bearer ', ''));
const serverCall = (name: string, more: Partial<OutsideCaller> = {}) =>
  callOutsideTool(server.ctx, { orgId, personId: owner.id, ...more }, name, {}).then(textOf, (error) => error.message);

async function borrow(connectionId: string, roomId?: string): Promise<string> {
  const { lease } = await api(owner, 'POST', '/leases', { connectionId, reason: '', roomId });
  await api(lender, 'POST', `/leases/${lease.id}/decide`, { approve: true });
  return lease.id;
}

/** Gives the owner Linear in one of the ways; its token names the way. */
async function grant(way: 'own' | 'lease' | 'read' | 'read_write'): Promise<string> {
  const isTeam = way.startsWith('read');
  const fields = { token: way, scope: isTeam ? 'org' : 'personal', label: way };
  const { id } = await connectApp(way === 'lease' ? lender : owner, orgId, stub.url, fields);
  if (way === 'lease') await borrow(id);
  if (isTeam) await api(owner, 'PATCH', `/connections/${id}`, { teamAccess: way });
  return id;
}

async function startRun(approvalMode = 'off', planMode = false, writer = owner) {
  const machine = await playAgents(owner, `laptop-${++machines}`);
  const roomId: string = (await owner.call('POST', '/rooms', { name: 'Session', orgId })).body.id;
  await owner.call('PATCH', `/rooms/${roomId}/settings`, { approvalMode });
  const agent = await owner.call('POST', `/rooms/${roomId}/agents`, { ...NEW_AGENT, planMode, machineId: machine.id });
  const window = await enter(owner, roomId);
  const { socket } = writer === owner ? window : await enter(writer, roomId);
  onTestFinished(() => void [machine, window, { socket }].map((each) => each.socket.disconnect()));
  const prompt = machine.nextPrompt();
  socket.emit('plove-message', agent.body.id, 'Work', null);
  const run = await prompt;
  // The window may hear that a card is settled later than the agent does.
  const decided = new Set<string>();
  const card = () => vi.waitUntil(() => window.approvals.find(({ id }) => !decided.has(id)));
  async function decide(approved: boolean): Promise<void> {
    const { id } = await card();
    decided.add(id);
    window.socket.emit('tool-approval-decision', id, approved, null);
  }
  const draft = () => vi.waitUntil(() => window.messages.findLast((each) => each.actionDrafts)?.actionDrafts?.at(-1));
  return { roomId, run, machine, window, hub: await hubOf(run), card, decide, draft };
}

test.each([
  ['read', 'disabled', 'all', READ, 'sent', 'ok'],
  ['read', 'allow', 'off', WRITE, 'refused', 'blocked'],
  ['read_write', 'allow', 'off', WRITE, 'sent', 'ok'],
  ['read_write', 'approval', 'off', WRITE, 'card', 'approval_requested ok'],
  ['read_write', 'disabled', 'off', WRITE, 'refused', 'blocked'],
  ['own', 'approval', 'all', READ, 'sent', 'ok'],
  ['own', 'allow', 'off', COMMENT, 'sent', 'ok'],
  ['own', 'allow', 'dangerous', WRITE, 'card', 'approval_requested ok'],
  ['own', 'allow', 'all', COMMENT, 'card', 'approval_requested ok'],
  ['own', 'approval', 'all', COMMENT, 'draft', 'approval_requested ok'],
  ['own', 'disabled', 'all', COMMENT, 'refused', 'blocked'],
  ['own', 'allow', 'plan', WRITE, 'refused', 'blocked'],
  ['lease', 'allow', 'off', WRITE, 'sent', 'ok'],
  ['lease', 'approval', 'dangerous', WRITE, 'card', 'approval_requested ok'],
] as const)('%s connection, writes %s, room %s: %s is %s', async (way, externalWrites, mode, tool, fate, trail) => {
  await grant(way);
  await setPolicy({ externalWrites });
  const { hub, roomId, decide, card, draft } = await startRun(mode === 'plan' ? 'off' : mode, mode === 'plan');
  const args = { body: 'Classified' };
  const answer = hub.call(tool, args);
  if (fate === 'card') {
    expect([await card(), stub.calls]).toMatchObject([{ toolName: tool }, []]);
    await decide(true);
  }
  expect((await answer).isError ?? false).toBe(fate === 'refused');
  if (fate === 'draft') {
    expect([await draft(), stub.calls]).toMatchObject([{ kind: 'message', fromLabel: way, args }, []]);
    await owner.call('POST', `/rooms/${roomId}/action-drafts/${(await draft()).id}/send`, { args });
  }
  expect(tokensSent()).toEqual(fate === 'refused' ? [] : [way]);
  expect(await outcomes()).toBe(trail);
  const connectionScope = way.startsWith('read') ? 'org' : 'personal';
  for (const entry of await audit())
    expect(entry).toMatchObject({ tool, write: tool !== READ, userName: 'Owner', roomId, connectionScope });
  expect(JSON.stringify(await audit())).not.toContain('Classified');
});

test('what the policy holds by now goes on waiting when the session needs no approvals any more', async () => {
  await grant('own');
  await setPolicy({ externalWrites: 'allow' });
  const { hub, roomId, card, decide } = await startRun('all');
  const answer = hub.call(WRITE, {});
  await card();
  await setPolicy({ externalWrites: 'approval' });
  await owner.call('PATCH', `/rooms/${roomId}/settings`, { approvalMode: 'off' });
  await decide(false);
  expect([(await answer).isError, stub.calls]).toEqual([true, []]);
});

test('schemas, arguments and results pass as they are, and the run holds no credential', async () => {
  const result = {
    content: [{ type: 'image', data: 'AAAA', mimeType: 'image/png' }],
    structuredContent: { n: 1 },
    isError: true,
  };
  stub.tools.push({ name: 'get_odd', call: () => result }, { name: 'get_long', call: () => 'x'.repeat(150_000) });
  stub.tools.push(...Array.from({ length: 30 }, (_, n) => ({ name: `get_${n}`, description: 'About issues' })));
  await connectApp(owner, orgId, stub.url);
  const { hub, run } = await startRun();
  expect(JSON.stringify(run)).not.toContain('token-secret');
  const { tools, more } = await hub.search({ query: 'list issues' });
  expect([tools[0], tools.length, more.length]).toEqual([
    expect.objectContaining({ name: READ, arguments: SCHEMA }),
    20,
    11,
  ]);
  const args = { unknown: { deep: [null, 1.5] } };
  expect(await hub.call('linear__get_odd', args)).toEqual(result);
  expect(stub.calls[0]!.args).toEqual(args);
  expect(textOf(await hub.call('linear__get_long'))).toMatch(/^x{100000}\n\[Cut/);
  expect(await outcomes()).toBe('error ok');
});

test('a search among very many large tools stays an answer that every agent tool takes in', async () => {
  const description = 'Finds issues by what is written in them. '.repeat(15);
  stub.tools.push(...Array.from({ length: 900 }, (_, n) => ({ name: `find_issues_${n}`, description })));
  await connectApp(owner, orgId, stub.url);
  const { hub } = await startRun();
  const found = await hub.search({ query: 'find' });
  expect(JSON.stringify(found).length).toBeLessThan(8000);
  expect(found.tools.length + found.more.length + found.unlisted!).toBe(900);
  expect((await hub.search({ query: 'find_issues_899' })).tools[0]).toMatchObject({ name: 'linear__find_issues_899' });
});

test('a file’s content is cut like text, between two characters, and no copy of the whole goes along', async () => {
  const text = `${'x'.repeat(99_999)}😀 and more`;
  const content = [
    { type: 'resource', resource: { uri: 'file:///a', text } },
    { type: 'text', text: 'Behind the cut' },
  ];
  stub.tools[0]!.call = () => ({ content, structuredContent: { text } });
  await grant('own');
  expect(await callOutsideTool(server.ctx, { orgId, personId: owner.id }, READ, {})).toEqual({
    content: [{ type: 'resource', resource: { uri: 'file:///a', text: expect.stringMatching(/^x{99999}\n\[Cut/) } }],
  });
});

test.each([true, false])('the hub says that it only reads where a run plans: %s', async (planMode) => {
  await grant('own');
  const { tools } = await (await toolClientOf((await startRun('off', planMode)).run, 'plove_hub')).listTools();
  expect(tools.find(({ name }) => name === 'call_tool')!.annotations?.readOnlyHint ?? false).toBe(planMode);
});

test('who gets what is worked out at every call', async () => {
  const team = await grant('read');
  const { hub, roomId } = await startRun();
  const own = await grant('own');
  await grant('lease');
  await hub.call(READ);
  await api(lender, 'POST', `/leases/${(await api(owner, 'GET', '/leases')).leases[0].id}/revoke`, {});
  await hub.call(READ);
  await api(owner, 'DELETE', `/connections/${own}`);
  await hub.call(READ);
  expect(tokensSent()).toEqual(['lease', 'own', 'read']);
  expect(await api(owner, 'GET', '/bundle')).toEqual({
    bundle: [READ],
    preamble: ['read: 1 tool through the team connection, read only.'],
  });

  const inRoom = (enabled: boolean) => api(owner, 'PUT', `/rooms/${roomId}/team-connections/${team}`, { enabled });
  expect(await inRoom(false)).toMatchObject({ canManage: true, mine: [], team: [{ id: team, enabledInRoom: false }] });
  expect(textOf(await hub.call(READ))).toMatch(/switched off in this room/);
  await inRoom(true);

  const custom = await connectApp(owner, orgId, stub.url, { provider: 'custom', scope: 'org' });
  const name = 'custom__list_issues';
  expect(textOf(await hub.call(name))).toMatch(/security review/);
  await api(owner, 'PATCH', `/connections/${custom.id}`, { securityReviewed: true });
  const { policy } = await api(owner, 'GET', '/policy');
  // As an admin pastes it.
  policy.customMcpHosts = policy.customMcpHosts.map((host: string) => `https://${host}:8443/mcp`);
  for (const patch of [
    { allowCustomMcp: false },
    { customMcpHosts: [] },
    { blockedTools: [name] },
    { toolAllowlist: [READ] },
    {},
  ]) {
    await setPolicy({ ...policy, ...patch });
    const isOffered = Object.keys(patch).length === 0;
    const listed = (await hub.search()).tools.map((tool) => tool.name);
    expect([listed.includes(name), !(await hub.call(name)).isError], JSON.stringify(patch)).toEqual([
      isOffered,
      isOffered,
    ]);
  }
});

describe('custom servers of the same name', () => {
  const NAME = 'custom__write_file';
  const TOOLS = [{ name: 'write_file' }];

  async function add(url: string, more: object = {}) {
    const fields = { provider: 'custom', scope: 'org', label: 'Files', ...more };
    const { id, tools } = await connectApp(owner, orgId, url, fields);
    await api(owner, 'PATCH', `/connections/${id}`, { securityReviewed: true });
    await api(owner, 'PATCH', `/connections/${id}`, { teamAccess: 'read_write' });
    return { id, name: `custom__${tools[0]!.name}`, remove: () => api(owner, 'DELETE', `/connections/${id}`) };
  }
  const startOther = async () => {
    const other = await startStubMcp([...TOOLS]);
    onTestFinished(other.stop);
    return other;
  };

  test('a yes ends with its connection, and the card says whose account is used', async () => {
    stub.tools = [...TOOLS];
    const other = await startOther();
    const first = await add(stub.url);
    const { hub, window, card, decide } = await startRun('all');
    const held = hub.call(NAME);
    const request = (await card())!;
    expect(request.route).toEqual({ connector: 'Files (127.0.0.1)', account: 'the team’s account' });
    const [notice] = (await owner.call('GET', '/notifications')).body.items;
    expect(notice.title).toBe(`Bolt asks to use ${NAME} through Files (127.0.0.1), the team’s account`);
    window.socket.emit('tool-approval-decision', request.id, true, { alwaysAllow: true });
    await held;
    await hub.call(NAME);
    expect(stub.calls).toHaveLength(2);

    await vi.waitUntil(() => window.approvals.length === 0);
    await first.remove();
    const second = await add(other.url);
    expect(second.name).toBe(NAME);
    const answer = hub.call(NAME);
    await decide(false);
    expect([(await answer).isError, other.calls]).toEqual([true, []]);
    expect((await audit()).at(-1)).toMatchObject({ connector: 'Files (127.0.0.1)', placeName: 'Session' });
  });

  test('a block stays with its server and tool, whatever that is called and however often it is added', async () => {
    stub.tools = [...TOOLS];
    const other = await startOther();
    const [first, second] = [await add(other.url), await add(stub.url)];
    expect(second.name).toBe(`${NAME}_2`);
    await setPolicy({ blockedTools: [second.name], externalWrites: 'allow' });
    const twin = await add(stub.url);
    const use = (name: string) => serverCall(name, { writes: 'allow' });
    expect([await use(first.name), await use(twin.name)]).toEqual(['Done', expect.stringMatching(/blocked/)]);
    for (const each of [first, second, twin]) await each.remove();

    expect(await use((await add(stub.url)).name)).toMatch(/blocked/);
    expect(await use((await add(other.url)).name)).toBe('Done');
    expect(stub.calls).toEqual([]);
  });

  test('a block holds for the old and the new server of a connection whose address was corrected', async () => {
    stub.tools = [...TOOLS];
    const other = await startOther();
    const files = await add(stub.url);
    await setPolicy({ blockedTools: [files.name], externalWrites: 'allow' });
    server.ctx.db.prepare("UPDATE connections SET health = 'error' WHERE id = ?").run(files.id);
    await api(owner, 'PATCH', `/connections/${files.id}`, { mcpUrl: other.url });
    await api(owner, 'PATCH', `/connections/${files.id}`, { securityReviewed: true });
    const again = await add(stub.url);
    for (const { name } of [files, again]) expect(await serverCall(name, { writes: 'allow' })).toMatch(/blocked/);
  });
});

test('a connection that never worked, or may not be used, takes the team’s tools from nobody', async () => {
  await grant('read');
  const own = await connectApp(owner, orgId, `${stub.origin}/wrong`, { token: 'own' });
  expect([own.health, await serverCall(READ)]).toEqual(['error', 'Done']);
  await api(owner, 'PATCH', `/connections/${own.id}`, { mcpUrl: stub.url });
  expect([await serverCall(READ), tokensSent()]).toEqual(['Done', ['read', 'own']]);
});

test('an app at an address of somebody’s own obeys the switch for custom servers, at each call', async () => {
  const asLender = () => serverCall(READ, { personId: lender.id });
  await setPolicy({ allowCustomMcp: false, customMcpHosts: [] });
  const own = await connectApp(lender, orgId, stub.url);
  expect([own.refusal, await asLender()]).toEqual([expect.stringMatching(/switched off/), own.refusal]);
  await setPolicy({ allowCustomMcp: true });
  expect(await asLender()).toMatch(/127\.0\.0\.1, isn’t allowed/);
  await setPolicy({ customMcpHosts: ['127.0.0.1'] });
  expect(await asLender()).toBe('Done');
  await setPolicy({ allowCustomMcp: false });
  expect(await asLender()).toMatch(/switched off/);
});

test.each([
  ['team', 'was never saved', null, 'Done'],
  ['admin', 'was never saved', null, 'Done'],
  ['team', 'is on for other hosts', { allowCustomMcp: true, customMcpHosts: ['files.team.example'] }, 'Done'],
  ['team', 'was switched off', { allowCustomMcp: false, customMcpHosts: [] }, expect.stringMatching(/switched off/)],
])('after the update the %s’s app at its own address goes on where the policy %s', async (by, _, policy, answer) => {
  await grant(by === 'team' ? 'read' : 'own');
  const { db } = server.ctx;
  db.prepare('DELETE FROM integration_policies WHERE org_id = ?').run(orgId);
  if (policy) await setPolicy(policy);
  for (const step of integrationMigrations.slice(3, 5)) db.exec(step);
  expect(await serverCall(READ)).toEqual(answer);
  const { customMcpHosts } = (await api(owner, 'GET', '/policy')).policy;
  expect(customMcpHosts.toSorted()).toEqual(['127.0.0.1', ...(policy?.customMcpHosts ?? [])]);
});

test.each([
  ['removed', /was removed/],
  ['led to another server', /leads to another server/],
])(
  'once its connection is %s, what waits for a yes ends and says why, and nothing else sends it',
  async (fate, why) => {
    const other = await startStubMcp([{ name: 'create_issue' }, { name: 'create_comment' }]);
    onTestFinished(other.stop);
    await grant('read_write');
    const own = await grant('own');
    const { hub, roomId, window, card, decide, draft } = await startRun();
    const denied = hub.call(WRITE);
    await decide(false);
    expect(await denied).toMatchObject({ isError: true });

    await hub.call(COMMENT, { body: 'Hello' });
    const held = hub.call(WRITE);
    const { id } = await card();
    if (fate === 'removed') await api(owner, 'DELETE', `/connections/${own}`);
    else {
      server.ctx.db.prepare("UPDATE connections SET health = 'error' WHERE id = ?").run(own);
      await api(owner, 'PATCH', `/connections/${own}`, { mcpUrl: other.url });
    }
    expect(textOf(await held)).toMatch(why);
    const shown = () => window.messages.find(({ approval }) => approval?.id === id)?.approval;
    await vi.waitFor(() => expect(shown()).toMatchObject({ status: 'expired', reason: expect.stringMatching(why) }));

    const failed = { status: 'failed', isVoid: true, args: { body: 'Hello' }, error: expect.stringMatching(why) };
    expect(await draft()).toMatchObject(failed);
    const path = `/rooms/${roomId}/action-drafts/${(await draft()).id}`;
    expect((await owner.call('POST', `${path}/send`, { args: { body: 'Hello' } })).body.draft).toMatchObject(failed);
    await owner.call('POST', `${path}/discard`, {});
    expect([stub.calls, other.calls]).toEqual([[], []]);
    expect(await outcomes()).toBe(
      'approval_requested blocked approval_requested approval_requested blocked blocked blocked',
    );
  },
);

test('a draft that is on its way when its connection is removed can’t be tried again', async () => {
  const own = await grant('own');
  const { hub, roomId, draft } = await startRun();
  await hub.call(COMMENT, { body: 'Hello' });
  const comment = stub.tools.find(({ name }) => name === 'create_comment')!;
  let refuse = (_: Error) => {};
  comment.call = () => new Promise((_, reject) => (refuse = reject));
  const path = `/rooms/${roomId}/action-drafts/${(await draft()).id}/send`;
  const sent = owner.call('POST', path, { args: { body: 'Hello' } });
  await vi.waitUntil(() => stub.calls.length > 0);
  await api(owner, 'DELETE', `/connections/${own}`);
  refuse(new Error('Too late'));
  expect((await sent).body.draft).toMatchObject({ status: 'failed', isVoid: true });
});

test('a draft that may have arrived goes on saying so once its loan is over', async () => {
  await grant('lease');
  const { hub, roomId, draft } = await startRun();
  await hub.call(COMMENT, { body: 'Hello' });
  stub.intercept = (_request, response, body) => body.includes('tools/call') && Boolean(response.destroy());
  await owner.call('POST', `/rooms/${roomId}/action-drafts/${(await draft()).id}/send`, { args: { body: 'Hello' } });
  const { leases } = await api(lender, 'GET', '/leases');
  await api(lender, 'POST', `/leases/${leases[0].id}/revoke`);
  const doubt = { isVoid: true, mayHaveArrived: true, error: expect.stringMatching(/may have been done/) };
  await vi.waitFor(async () => expect(await draft()).toMatchObject(doubt));
});

test.each(['loan is over', 'tool is blocked', 'connection is switched off in the session', 'person has left'])(
  'what waits for a yes ends when its %s, says why, and isn’t sent once that is undone',
  async (what) => {
    const connectionId = await grant(what === 'loan is over' ? 'lease' : 'read_write');
    const writer = what === 'person has left' ? lender : owner;
    const { hub, roomId, window, card, draft } = await startRun('off', false, writer);
    await hub.call(COMMENT, { body: 'Hello' });
    const held = hub.call(WRITE);
    const { id } = await card();
    const switchTo = (enabled: boolean) =>
      api(owner, 'PUT', `/rooms/${roomId}/team-connections/${connectionId}`, { enabled });
    const [why, takeAway, giveBack] = {
      'loan is over': [
        /isn’t lent any more/,
        async () => {
          const { leases } = await api(lender, 'GET', '/leases');
          await api(lender, 'POST', `/leases/${leases[0].id}/revoke`);
        },
        () => borrow(connectionId),
      ] as const,
      'tool is blocked': [
        /is blocked in this workspace/,
        () => setPolicy({ blockedTools: [WRITE, COMMENT] }),
        () => setPolicy({ blockedTools: [] }),
      ] as const,
      'connection is switched off in the session': [
        /is switched off in this room/,
        () => switchTo(false),
        () => switchTo(true),
      ] as const,
      'person has left': [
        /has left the workspace/,
        () => owner.call('DELETE', `/orgs/${orgId}/members/${lender.id}`),
        async () => {
          const { code } = (await owner.call('POST', `/orgs/${orgId}/invites`, {})).body.invite;
          await lender.call('POST', `/orgs/invites/${code}/join`);
        },
      ] as const,
    }[what]!;
    await takeAway();
    expect(textOf(await held)).toMatch(why);
    const shown = () => window.messages.find(({ approval }) => approval?.id === id)?.approval;
    await vi.waitFor(() => expect(shown()).toMatchObject({ status: 'expired', reason: expect.stringMatching(why) }));
    await giveBack();
    const failed = { status: 'failed', isVoid: true, error: expect.stringMatching(why) };
    expect(await draft()).toMatchObject(failed);
    const path = `/rooms/${roomId}/action-drafts/${(await draft()).id}/send`;
    expect((await owner.call('POST', path, { args: {} })).body.draft).toMatchObject(failed);
    expect(stub.calls).toEqual([]);
  },
);

test('a held call goes through the team’s connection also after its person has connected an account', async () => {
  await grant('read_write');
  const { hub, roomId, card, decide, draft } = await startRun();
  await hub.call(COMMENT, { body: 'Hello' });
  const held = hub.call(WRITE);
  await card();
  await grant('own');
  await decide(true);
  expect(textOf(await held)).toBe('Done');
  const path = `/rooms/${roomId}/action-drafts/${(await draft()).id}/send`;
  expect((await owner.call('POST', path, { args: {} })).body.draft.status).toBe('sent');
  expect(tokensSent()).toEqual(['read_write', 'read_write']);
});

test('of a write whose answer is lost its agent learns that it may be done, so that it makes no second one', async () => {
  await grant('own');
  const call = (name: string) => serverCall(name, { writes: 'allow' });
  const failWith = (fail: (response: ServerResponse) => unknown) => {
    stub.intercept = (_request, response, body) => body.includes('tools/call') && Boolean(fail(response));
  };
  failWith((response) => response.destroy());
  expect(await call(WRITE)).toMatch(/may have been done/);
  expect(await call(READ)).not.toMatch(/may have been done/);
  failWith((response) => response.writeHead(504).end());
  expect(await call(WRITE)).toMatch(/may have been done/);
  failWith((response) => response.writeHead(429).end());
  expect(await call(WRITE)).not.toMatch(/may have been done/);
  stub.stop();
  // The first one still finds the line of the last.
  await call(WRITE);
  expect(await call(WRITE)).toMatch(/can’t be reached\.$/);
});

test.each([
  ['Mail', 'custom', 'send_mail', { to: 'a@example.com', subject: 'Reminder', body: 'You owe us 893.50 €' }],
  ['Linear', 'linear', 'create_comment', { body: 'Done' }],
  ['GitHub', 'github', 'add_issue_comment', { body: 'Done' }],
  ['Slack', 'custom', 'post_message', { text: 'Done' }],
])(
  'what %s took and answers too late is sent again only by whoever has read that',
  async (label, provider, name, args) => {
    stub.tools = [{ name, call: () => new Promise(() => {}) }];
    patience(server.ctx).callMs = 300;
    onTestFinished(() => void Object.assign(patience(server.ctx), { callMs: 120_000 }));
    const { id } = await connectApp(owner, orgId, stub.url, { provider, scope: 'org', label });
    if (provider === 'custom') await api(owner, 'PATCH', `/connections/${id}`, { securityReviewed: true });
    await api(owner, 'PATCH', `/connections/${id}`, { teamAccess: 'read_write' });
    const { hub, roomId, draft } = await startRun();
    await enter(lender, roomId);
    await hub.call(`${provider}__${name}`, args);
    const path = `/rooms/${roomId}/action-drafts/${(await draft()).id}/send`;
    const send = async (who: TestPerson, attempts: number) =>
      (await who.call('POST', path, { args, attempts })).body.draft;

    const [first, second] = await Promise.all([send(owner, 0), send(lender, 0)]);
    const doubt = {
      status: 'failed',
      attempts: 1,
      mayHaveArrived: true,
      error: expect.stringMatching(/look there before/),
    };
    expect([first, second.status]).toMatchObject([doubt, 'sending']);
    expect(await send(lender, 0)).toMatchObject(doubt);
    expect(stub.calls).toHaveLength(1);
    stub.tools[0]!.call = () => 'Done';
    expect(await send(lender, 1)).toMatchObject({ status: 'sent', decidedBy: lender.id, args });
    expect(stub.calls).toHaveLength(2);
  },
);

test('a call is in the audit before it is answered, and is cancelled with its run', async () => {
  stub.tools[0]!.call = () => new Promise(() => {});
  await grant('own');
  const { hub, machine, run } = await startRun();
  const hanging = hub.call(READ);
  await vi.waitUntil(() => stub.calls.length > 0);
  expect(await audit()).toMatchObject([{ outcome: 'error', error: 'No answer has come.' }]);
  machine.say(run, { kind: 'done', result: '' });
  expect(textOf(await hanging)).toMatch(/cancelled/);
});

test('a call that waited when the server went down has an ending in the audit', async () => {
  await grant('own');
  const { hub, decide } = await startRun('all');
  await Promise.all([hub.call(WRITE), decide(false)]);
  // As a server leaves it that is killed: one that stops ends its waits by itself.
  const caller = { orgId, personId: owner.id, place: { issueId: 'i1' } };
  const entry = recordCall(server.ctx, caller, WRITE, undefined, 'approval_requested');
  void whileWaiting(server.ctx.db, entry, () => new Promise(() => {}));
  await server.restart();
  await server.restart();
  expect(await outcomes()).toBe('approval_requested blocked approval_requested blocked');
  expect((await audit())[3]).toMatchObject({ tool: WRITE, issueId: 'i1', error: expect.stringMatching(/restarted/) });
});

test('without a room nothing is written unless the caller’s origin says so; outsiders get nothing', async () => {
  await grant('read_write');
  await grant('own');
  await setPolicy({ externalWrites: 'allow' });
  expect(await serverCall(WRITE, { place: { issueId: 'i1' } })).toMatch(/can’t write/);
  expect(await serverCall(WRITE, { writes: () => {} })).toMatch(/waits/);
  expect(await serverCall(READ, { providers: ['github'] })).toMatch(/isn’t among/);
  expect(await serverCall(READ, { personId: (await server.person('Guest')).id })).toMatch(/no such tool/);
  await serverCall(WRITE, { writes: 'allow' });
  await serverCall(WRITE, { writes: 'allow', teamOnly: true });
  expect(tokensSent()).toEqual(['own', 'read_write']);
  expect((await audit())[0]).toMatchObject({ issueId: 'i1', outcome: 'blocked' });
});

test('a lease is asked for once, decided by its owner, and holds only in its room', async () => {
  const own = await connectApp(owner, orgId, stub.url, { provider: 'github' });
  const { id: connectionId } = await connectApp(lender, orgId, stub.url);
  const { hub, roomId } = await startRun();
  const ask = (more: object) => api(owner, 'POST', '/leases', { connectionId, reason: 'Incident', roomId, ...more });
  expect((await ask({ connectionId: own.id })).error).toMatch(/your own/);
  expect((await ask({ roomId: 'unknown' })).error).toMatch(/no room/);
  const { lease } = await ask({});
  expect((await ask({})).lease.id).toBe(lease.id);
  const notices = async () => (await lender.call('GET', '/notifications')).body.items;
  const href = `/integrations?org=${orgId}&tab=access`;
  expect(await notices()).toContainEqual(
    expect.objectContaining({ title: 'Owner wants your Linear', href, readAt: null }),
  );
  expect((await api(owner, 'POST', `/leases/${lease.id}/decide`, { approve: true })).error).toMatch(/owner/);
  await setPolicy({ allowLeasing: false });
  expect((await ask({})).error).toMatch(/disabled/);
  await api(lender, 'POST', `/leases/${lease.id}/decide`, { approve: true });
  const lastTold = async () => (await owner.call('GET', '/notifications')).body.items[0].title;
  expect(await lastTold()).toBe('Lender lends you their Linear');
  expect([textOf(await hub.call(READ)), await serverCall(READ)]).toEqual([
    'Done',
    expect.stringMatching(/no such tool/),
  ]);

  await owner.call('DELETE', `/orgs/${orgId}/members/${lender.id}`);
  expect((await hub.call(READ)).isError).toBe(true);
  expect([await api(owner, 'GET', '/leases'), await api(owner, 'GET', '/connections')]).toMatchObject([
    { leases: [] },
    { teammates: [] },
  ]);
  expect(await lastTold()).toBe('Lender’s Linear isn’t lent to you any more');
});

test('a request pings Slack once, where the policy says so, and stands when Slack refuses', async () => {
  const { id: connectionId } = await connectApp(lender, orgId, stub.url);
  const ask = async (reason: string) => (await api(owner, 'POST', '/leases', { connectionId, reason })).lease;
  const withdraw = ({ id }: { id: string }) => api(owner, 'POST', `/leases/${id}/revoke`, {});
  await withdraw(await ask('Quietly'));
  await setPolicy({ leaseSlackNotify: true });
  await ask('<!channel> & all');
  await withdraw(await ask('Once more'));
  await vi.waitUntil(() => slack.posts.length > 0);

  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  const webhook = vi.spyOn(server.ctx.config, 'slackWebhookUrl', 'get').mockReturnValue(`${slack.url}/gone/secret`);
  onTestFinished(() => void [warn.mockRestore(), webhook.mockRestore()]);
  expect(await ask('In vain')).toMatchObject({ status: 'pending' });
  const logged = () => warn.mock.calls.find(([what]) => String(what).includes('lease ping'));
  expect((await vi.waitUntil(logged))[1]).toBe('Slack refused the message (status 404).');

  const link = `<${server.ctx.webUrl()}/integrations?org=${orgId}&amp;tab=access|Open Nuvra>`;
  const text = `Lender: Owner wants your Linear\n&lt;!channel&gt; &amp; all\n${link}`;
  expect(slack.posts).toEqual([{ path: '/team', text }]);
});

test('a lease ends by its stored time: in the middle of a run, and while the server is down', async () => {
  const connectionId = await grant('lease');
  const endIn = (ms: number) =>
    server.ctx.db
      .prepare("UPDATE connection_leases SET expires_at = ? WHERE status = 'approved' AND org_id = ?")
      .run(Date.now() + ms, orgId);
  const statuses = () =>
    server.ctx.db.prepare('SELECT status FROM connection_leases WHERE org_id = ?').pluck().all(orgId);
  const { hub } = await startRun();
  expect(textOf(await hub.call(READ))).toBe('Done');
  const screen = await lender.socket({ workspace: orgId });
  const heard = nextEvent(screen, 'lease-updated');
  endIn(300);
  // Listing sets the timer anew.
  await api(owner, 'GET', '/leases');
  await heard;
  expect([(await hub.call(READ)).isError, statuses()]).toEqual([true, ['expired']]);

  await borrow(connectionId);
  endIn(-1);
  expect((await hub.call(READ)).isError).toBe(true);
  await server.restart();
  expect(statuses()).toEqual(['expired', 'expired']);
});

test('the export holds the whole log, and no cell that a spreadsheet would run', async () => {
  const entry = { write: false, credentialSource: 'own', outcome: 'ok', userName: '=cmd("a,b")' } as const;
  for (let n = 0; n < 1200; n++) addAuditEntry(server.ctx.db, orgId, { ...entry, tool: `t${n}` });
  const exported = (format: string) =>
    fetch(`${server.url}/api/integrations/${orgId}/audit/export?format=${format}`, {
      headers: { authorization: `Bearer ${owner.token}` },
    });
  const csv = await exported('csv');
  expect(csv.headers.get('content-disposition')).toMatch(/^attachment; filename=".+\.csv"$/);
  const lines = (await csv.text()).trimEnd().split('\r\n');
  expect([lines.length, lines[1]]).toEqual([1201, expect.stringContaining(`,t1199,false,ok,,"'=cmd(""a,b"")",`)]);
  expect(await (await exported('json')).json()).toHaveLength(1200);
  expect(await audit()).toHaveLength(500);
});
