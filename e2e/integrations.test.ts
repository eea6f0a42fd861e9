import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import type { Locator, Page } from 'playwright-core';
import { afterAll, beforeAll, expect, it, onTestFinished, vi } from 'vitest';
import type { IntegrationAuditEntry } from '../src/common/integrations';
import { makeRepo } from '../src/main/worker/testing/git-fixture';
import { agentToolsBin, type StubModel, startStubModel } from '../test/agent-tools';
import { launchBrowser } from '../test/browser';
import { type RealMcp, startEverything, startOauthExample } from '../test/real-mcp';
import { callAsPerson, openRoom, send, startAppWithTools } from './agent-app';
import { type DesktopApp, enterAccount, showPage, signIn } from './desktop-app';
import { addConnector } from './steps';
import { addTeammate, withStore } from './teammate';

const ADMIN = { email: 'admin@example.com', name: 'Admin' };
const KEY = 'key-secret-0123456789';
const TOOL_MS = 120_000;

let bin: string | null;
let model: StubModel;
let everything: RealMcp;
let app: DesktopApp;
let page: Page;
let orgId: string;

beforeAll(async () => {
  [bin, model, everything] = await Promise.all([agentToolsBin(), startStubModel(), startEverything('streamableHttp')]);
  app = await startAppWithTools(bin ?? '', model.url, (home) => makeRepo(join(home, 'project'), { 'a.txt': 'One\n' }));
  await signIn(app, ADMIN);
  page = await app.page();
  orgId = (await callAsPerson(app, 'GET', '/orgs')).orgs[0].id;
}, 600_000);
afterAll(async () => {
  await app?.close();
  await everything?.stop();
  model?.stop();
});

const button = (name: string, within: Page | Locator = page) => within.getByRole('button', { name, exact: true });
const hub = (tool: string, args: object) => ({ mcp: 'plove_hub', tool, args });
const row = (name: string) => page.getByRole('article', { name, exact: true });

it('an admin adds a server with a key, reviews it and allows writes; bad input gets a sentence and stays', async () => {
  await showPage(page, '/integrations');
  await addConnector(page, { name: 'Everything', url: 'http://169.254.169.254/mcp', key: KEY });
  await page.getByRole('dialog').getByText('That address is reserved').waitFor();
  await page.getByLabel('MCP URL').fill(everything.url);
  await button('Connect & test').click();

  await row('Everything').getByText('Needs security review').waitFor();
  await page.getByText('No live tools').waitFor();
  await button('Mark reviewed').click();
  await button('Read & write').click();
  await page.getByText(/^Everything: \d+ tools through the team connection, read and write/).waitFor();
});

it('a sign-in in the browser makes a connection, which the open screen shows', async () => {
  const [example, browser] = await Promise.all([startOauthExample(), launchBrowser()]);
  onTestFinished(async () => void (await Promise.all([example.stop(), browser.close()])));
  await page.getByRole('tab', { name: 'Marketplace' }).click();
  await button('Add custom connector').click();
  await page.getByLabel('MCP URL').fill(example.url);
  await button('Connect with OAuth').click();
  const tab = await browser.newPage();
  await tab.goto(await vi.waitUntil(() => app.opened().find((url) => url.includes('/authorize'))));
  await enterAccount(tab, ADMIN);
  await tab.getByRole('heading', { name: 'Connected' }).waitFor();

  await button('Cancel').click();
  await page.getByRole('tab', { name: 'Connected' }).click();
  await row('Custom MCP').getByText('Healthy').waitFor();
  await button('Disconnect Custom MCP').click();
  await button('Disconnect', page.getByRole('dialog')).click();
  await row('Custom MCP').waitFor({ state: 'detached' });
});

// Left to itself, OpenCode gives a call up after 60 s.
it.for([
  ['claude-code', 0],
  ['codex', 0],
  ['opencode', 70_000],
] as const)(
  '%s reads, and writes after an approval that takes %i ms',
  { timeout: 360_000 },
  async ([backend, ms], { skip }) => {
    if (!bin) skip('no registry to install the agent tools from');
    model.play([
      hub('search_tools', { query: 'echo' }),
      hub('call_tool', { name: 'custom__echo', arguments: { message: backend } }),
      hub('call_tool', { name: 'custom__toggle-simulated-logging' }),
      { say: 'All done.' },
    ]);
    const { roomId } = await openRoom(app, backend, [{ label: 'Bolt', backend }]);
    await send(page, 'Use the tools');
    await button('Allow once').waitFor({ timeout: TOOL_MS });
    await sleep(ms);
    await button('Allow once').click();
    await page.getByText('All done.').first().waitFor({ timeout: TOOL_MS });

    const seen = model.requests.findLast(({ results }) => results.length === 3)!.results.map(({ text }) => text);
    expect(seen).toEqual(
      ['custom__echo', `Echo: ${backend}`, 'simulated'].map((text) => expect.stringContaining(text)),
    );
    expect(JSON.stringify(model.requests)).not.toContain(KEY);
    const audit: IntegrationAuditEntry[] = (await callAsPerson(app, 'GET', `/integrations/${orgId}/audit`)).audit;
    const outcomes = audit.filter((entry) => entry.roomId === roomId).map(({ outcome }) => outcome);
    expect(outcomes).toEqual(['ok', 'approval_requested', 'ok']);
  },
);

it('the audit shows the calls, and is saved as a file', async ({ skip }) => {
  if (!bin) skip('no registry to install the agent tools from');
  await showPage(page, '/integrations?tab=audit');
  await button('Blocked & errors').click();
  await expect.poll(() => page.getByRole('cell', { name: 'approval requested' }).count()).toBe(3);
  const [download] = await Promise.all([page.waitForEvent('download'), button('JSON').click()]);
  expect(download.suggestedFilename()).toMatch(/^integration-audit-.*\.json$/);
  expect(JSON.parse(readFileSync(await download.path(), 'utf8'))).toHaveLength(9);
});

it.for(['claude-code', 'codex'])('%s reads in plan mode, and writes nothing', async (backend, { skip }) => {
  if (!bin) skip('no registry to install the agent tools from');
  model.play([
    hub('call_tool', { name: 'custom__echo', arguments: { message: `${backend} plans` } }),
    hub('call_tool', { name: 'custom__toggle-simulated-logging' }),
    { say: 'Planned.' },
  ]);
  await openRoom(app, `Plan of ${backend}`, [{ label: 'Bolt', backend, planMode: true }]);
  await send(page, 'Make a plan');
  await page.getByText('Planned.').first().waitFor({ timeout: TOOL_MS });
  const seen = model.requests.findLast(({ results }) => results.length === 2)!.results.map(({ text }) => text);
  expect(seen).toEqual([`Echo: ${backend} plans`, 'Nothing is written'].map((text) => expect.stringContaining(text)));
});

it('the open screen follows a lease, also over a restart, and leaves a team that the person was removed from', async () => {
  const lender = addTeammate(app, 'Lender');
  const team = (await lender.call('POST', '/orgs', { name: 'Lenders' })).org.id;
  const { code } = (await lender.call('POST', `/orgs/${team}/invites`, {})).invite;
  await callAsPerson(app, 'POST', `/orgs/invites/${code}/join`, {});
  const own = { provider: 'linear', scope: 'personal', token: KEY, mcpUrl: everything.url };
  await lender.call('POST', `/integrations/${team}/connections`, own);

  await showPage(page, `/integrations?org=${team}&tab=access`);
  await button('Request').click();
  await button('Send request').click();
  await page.getByText('Pending', { exact: true }).waitFor();
  const [{ id, requesterUserId }] = (await lender.call('GET', `/integrations/${team}/leases`)).leases;
  await lender.call('POST', `/integrations/${team}/leases/${id}/decide`, { approve: true });
  await page.getByText('Approved', { exact: true }).waitFor();

  withStore(app, ({ db }) => db.prepare('UPDATE connection_leases SET expires_at = 1').run());
  await app.restartServer();
  await page.getByText('Expired', { exact: true }).waitFor();

  await lender.call('DELETE', `/orgs/${team}/members/${requesterUserId}`);
  await page.getByText('No teammate connections').waitFor();
});

it('a failed sign-in’s message outlasts the load, and typed lists stay with their workspace', async () => {
  const team = (await callAsPerson(app, 'POST', '/orgs', { name: 'Other team' })).org.id;
  await callAsPerson(app, 'PATCH', `/integrations/${team}/policy`, { blockedTools: ['of_the_team'] });
  await showPage(page, `/integrations?org=${team}&tab=policy&composio=error`);
  const blocked = () => page.getByLabel('Blocked tools').inputValue();
  await expect.poll(blocked).toBe('of_the_team');
  await expect.poll(() => page.getByRole('alert').innerText()).toBe('Connect failed');
  await page.getByRole('button', { name: /Other team/ }).click();
  await page.getByRole('menuitemradio').first().click();
  await expect.poll(blocked).toBe('');
});
