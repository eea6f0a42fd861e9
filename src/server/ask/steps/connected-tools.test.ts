/*
 * Checks the step that searches connected tools for an answer, against three local MCP servers: a
 * wiki written here and stubs for Linear and GitHub. Questions go through the whole server, and
 * the tests look at the answer, the last row of its receipt and the calls that the tools received.
 * State carries over from test to test: the switch for connected tools stays on after the first,
 * calls add up, and the last test leaves Linear hanging.
 */
import { once } from 'node:events';
import type { AddressInfo } from 'node:net';
import { McpServer } from '@modelcontextprotocol/sdk/server/mcp.js';
import { StreamableHTTPServerTransport } from '@modelcontextprotocol/sdk/server/streamableHttp.js';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { z } from 'zod';
import { httpServer } from '../../../../test/http-server';
import { startStubMcp } from '../../../../test/stub-mcp';
import { type AskWorld, startAskWorld } from '../../testing/ask';
import { connectApp } from '../../testing/integrations';
import { lookUpPatience } from './connected-tools';

const PAGE = { title: 'Refund policy', url: 'https://wiki.example.com/refunds', text: 'Refunds take five days.' };
const asked: string[] = [];
/** What happens while the wiki is searched. */
let meanwhile: () => unknown = () => {};

/** A wiki on the SDK, with a manual, a search that needs more than words, and the one to be used. */
const wiki = httpServer(async (request, response) => {
  // Each request gets a new server and transport. With no session id generator the transport keeps
  // no sessions, so nothing has to be remembered between requests.
  const server = new McpServer({ name: 'wiki', version: '1' });
  const tools = {
    search_docs: { q: z.string() },
    search_in: { q: z.string(), id: z.string() },
    search_pages: { q: z.string() },
  };
  for (const [name, inputSchema] of Object.entries(tools)) {
    server.registerTool(name, { inputSchema, annotations: { readOnlyHint: true } }, async ({ q }: { q: string }) => {
      asked.push(`${name} ${q}`);
      // Runs after the search has begun and before it returns, so a test can change something in
      // the middle of a look-up.
      await meanwhile();
      // The match is on lower-case "refunds", so a question about kangaroos gets a plain sentence
      // without results.
      const text = q.includes('refunds') ? JSON.stringify({ results: [PAGE] }) : `No results for ${q}`;
      return { content: [{ type: 'text' as const, text }] };
    });
  }
  const transport = new StreamableHTTPServerTransport({ sessionIdGenerator: undefined });
  await server.connect(transport);
  await transport.handleRequest(request, response);
});
const annotations = { readOnlyHint: true };
const linear = await startStubMcp([{ name: 'list_issues', annotations, call: () => '[]' }]);
const github = await startStubMcp([{ name: 'search_issues', annotations, call: () => '{"items":[]}' }]);

let world: AskWorld;
const QUESTION = 'How long do refunds take?';
const lookUp = async (question = QUESTION) => {
  const answer = await world.ask(world.owner, question);
  // The row for connected tools is the last in the receipt, which lets the tests check it without
  // searching for it.
  return { ...answer, row: answer.receipt!.tools.at(-1) };
};

beforeAll(async () => {
  world = await startAskWorld();
  const { owner, orgId, server } = world;
  // Two minutes, so that a slow machine doesn't turn a look-up into a timeout. The last test
  // shortens it.
  lookUpPatience(server.ctx).ms = 120_000;
  await once(wiki.listen(0, '127.0.0.1'), 'listening');
  const url = `http://127.0.0.1:${(wiki.address() as AddressInfo).port}/mcp`;
  // Connected for the whole workspace, unlike the two below. That is why a room can use the wiki
  // but not the others.
  await connectApp(owner, orgId, url, { provider: 'notion', scope: 'org', label: 'Wiki' });
  await connectApp(owner, orgId, linear.url);
  await connectApp(owner, orgId, github.url, { provider: 'github' });
});
afterAll(async () => {
  await world.server.close();
  for (const stub of [linear, github]) stub.stop();
  wiki.close();
  // close() only stops new connections, and one that is kept alive would hold the server open.
  wiki.closeAllConnections();
});

test('a look-up waits for its switch, and then stands in the sources, the receipt and the audit', async () => {
  // Asked before the switch is turned on, so the calls counted further down all come from the
  // second look-up.
  expect((await lookUp()).row).toMatchObject({ status: 'skipped', detail: 'Connected tools are switched off' });
  await world.set({ includeIntegrations: true });
  expect(await lookUp()).toMatchObject({
    content: 'This comes nearest:\n\n> Refund policy: Refunds take five days.\n>\n> — Wiki [1]',
    sources: [{ kind: 'integration', title: PAGE.title, href: PAGE.url }],
    row: { name: 'connected_tools', status: 'ok', count: 1 },
  });
  // Of the wiki's three tools only search_pages is called, and the question is cut down to
  // "refunds". GitHub gets no call, as no repository is known yet.
  expect([asked, linear.calls[0]!.args, github.calls]).toEqual([['search_pages refunds'], { query: 'refunds' }, []]);
  const { audit } = (await world.owner.call('GET', `/integrations/${world.orgId}/audit`)).body;
  expect(audit).toContainEqual(
    expect.objectContaining({ tool: expect.stringContaining('search_pages'), outcome: 'ok', userName: 'Owner' }),
  );
  // A reply in words that says there are no results must not pass for a source.
  expect((await lookUp('Kangaroos?')).receipt!.outcome).toBe('empty');
});

test('GitHub is searched within the team’s repositories, and a room uses nobody’s own connection', async () => {
  const room = await world.openRoom('Backend');
  world.server.ctx.db.prepare("UPDATE seats SET repo_url = 'https://github.com/team/shop'").run();
  await lookUp('refunds');
  // The address of the repository becomes the filter repo:team/shop in the query.
  expect(github.calls).toMatchObject([{ args: { query: 'refunds repo:team/shop' } }]);
  const before = linear.calls.length;
  expect((await room.askInChat(`/ask ${QUESTION}`)).content).toContain('five days');
  // The answer in the room came from the wiki. Linear's count has not moved, and GitHub's one call
  // is from the look-up above.
  expect([linear.calls.length, github.calls.length]).toEqual([before, 1]);
});

test('a session that the asker loses while a tool is searched stays out of the answer', async () => {
  const room = await world.openRoom('Payouts');
  await room.post('Refunds of Tern take a month.');
  const sources = async () =>
    JSON.stringify((await world.ask(world.member, 'How long do refunds of Tern take?')).sources);
  // First shows that the member can find the session, so that its absence below is due to the
  // change of visibility.
  expect(await sources()).toContain('a month');
  // The room turns private while the wiki is searched, when the session may already be among the
  // hits. Access has to be checked again after the tools have replied.
  meanwhile = () => world.owner.call('PATCH', `/rooms/${room.id}/visibility`, { visibility: 'private' });
  expect(await sources()).not.toContain('a month');
  // Put back, or the look-ups in the next test would change the room again.
  meanwhile = () => {};
});

test('one that hangs costs its time and an error row, and the answer still comes', async () => {
  await world.remember('Refunds', 'Refunds take a week.');
  // A promise that never settles stands for a tool that hangs. Only the patience of 50 ms below
  // ends the wait.
  linear.tools[0]!.call = () => new Promise(() => {});
  lookUpPatience(world.server.ctx).ms = 50;
  expect(await lookUp()).toMatchObject({
    content: expect.stringContaining('Refunds take a week.'),
    row: { status: 'error', detail: expect.stringContaining('Linear: no answer in time') },
  });
});
