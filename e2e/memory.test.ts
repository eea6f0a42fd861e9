import { join } from 'node:path';
import type { Locator, Page } from 'playwright-core';
import { afterAll, beforeAll, beforeEach, expect, it } from 'vitest';
import { makeRepo, runGit } from '../src/main/worker/testing/git-fixture';
import { agentToolsBin, type StubModel, startStubModel } from '../test/agent-tools';
import { type StubGithub, startStubGithub } from '../test/stub-github';
import { writeToolWrappers } from '../test/tool-wrappers';
import { callAsPerson, composerIn, onlineMachineId, openAgentChat, send, startAppWithTools } from './agent-app';
import { type DesktopApp, showPage, signIn } from './desktop-app';
import { writeMemory } from './steps';
import { addTeammate, type Teammate } from './teammate';

const REPO_URL = 'https://github.com/acme/payouts';
const RULE = 'Payout retries';
const RULE_TEXT = 'Failing payouts are retried with `retryWithBackoff`, and never more than three times.';
const OF_REPOSITORY = 'Failing payout retries are logged in ledger.ts';
/** By the word that would betray each in a prompt. */
const WITHHELD = ['Kitchen', 'Outdated', 'Elsewhere', 'Confidential'];

let bin: string | null;
let model: StubModel;
let github: StubGithub;
let app: DesktopApp;
let page: Page;
let member: Teammate;
let orgId: string;
let roomId: string;
let machineId: string;

const call = (method: string, path: string, body?: object) => callAsPerson(app, method, path, body);
const note = (title: string, more: object = {}) => ({ scope: 'shared', kind: 'note', title, content: title, ...more });

async function storeMemories(): Promise<void> {
  const path = `/brain/${orgId}/memories`;
  await call('POST', path, note(OF_REPOSITORY, { scope: 'repo', repoUrl: REPO_URL }));
  await call('POST', path, note('Kitchen plants get water on Mondays'));
  const { memory } = await call('POST', path, note('Outdated: failing payout retries go on forever'));
  await call('POST', `${path}/${memory.id}/archive`, {});
  const repoUrl = 'https://github.com/acme/website';
  await call('POST', path, note('Elsewhere failing payout retries are queued', { scope: 'repo', repoUrl }));
  await member.call('POST', path, note('Confidential: failing payout retries bore me', { scope: 'user' }));
}

beforeAll(async () => {
  bin = await agentToolsBin();
  if (!bin) return;
  [model, github] = await Promise.all([startStubModel(), startStubGithub()]);
  github.createRepository('acme/payouts', { 'README.md': 'Payouts\n' });
  const prepare = (home: string) => {
    writeToolWrappers(join(home, 'bin'), { github });
    makeRepo(join(home, 'project'), { 'README.md': 'Payouts\n' });
    runGit(join(home, 'project'), 'remote', 'add', 'origin', 'git@github.com:acme/payouts.git');
  };
  app = await startAppWithTools(bin, model.url, prepare, { NUVRA_GITHUB_API: github.url });
  await signIn(app, { email: 'owner@example.com', name: 'Owner' });
  page = await app.page();
  orgId = (await call('POST', '/orgs', { name: 'Acme' })).org.id;
  member = addTeammate(app, 'Member');
  await member.call('POST', `/orgs/invites/${(await call('POST', `/orgs/${orgId}/invites`, {})).invite.code}/join`);
  await call('POST', '/workspace/github', { orgId, token: github.issueToken('owner') });
  machineId = await onlineMachineId(app);
  roomId = (await call('POST', '/rooms', { name: 'Payouts', orgId })).id;
  const seat = { label: 'Bolt', backend: 'claude-code', runtime: 'local', authMode: 'cli', seedContext: false };
  await call('POST', `/rooms/${roomId}/agents`, { ...seat, machineId, repoPath: join(app.home, 'project') });
  await storeMemories();
}, 600_000);
afterAll(async () => {
  await app?.close();
  model?.stop();
  github?.stop();
});
beforeEach(({ skip }) => {
  if (!bin) skip('no registry to install the agent tools from');
});

const button = (name: string, within: Page | Locator = page) => within.getByRole('button', { name, exact: true });
const tab = (name: string) => page.getByRole('tab', { name });
const card = (name: string) => page.getByRole('article', { name, exact: true });
const dialog = () => page.getByRole('dialog');
const knowledge = (tabId: string) => showPage(page, `/knowledge?org=${orgId}&tab=${tabId}`);

async function leaveDialog(by: () => Promise<void>): Promise<void> {
  await by();
  await page.locator('[role=dialog]').waitFor({ state: 'detached' });
}

function expectOnlyTheRightMemories(): void {
  const [request] = model.requests;
  expect(request!.prompt).toContain('retryWithBackoff');
  expect(request!.prompt).toContain(OF_REPOSITORY);
  expect(WITHHELD.filter((word) => JSON.stringify(request!.body).includes(word))).toEqual([]);
}

it('what was written down once reaches an agent, whose reply says so until it is edited', async () => {
  await knowledge('memories');
  await writeMemory(page, RULE, RULE_TEXT);

  await showPage(page, `/room/${roomId}`);
  await openAgentChat(page);
  model.play([
    { write: 'retry.ts', content: 'export const tries = 3;\n' },
    'The payout job now waits between its tries.',
  ]);
  await send(page, 'fix the failing payout retries');
  await page.getByText('The payout job now waits between its tries.').first().waitFor();
  expectOnlyTheRightMemories();
  await button('Used 2 memories').click();
  const told = [`· ${OF_REPOSITORY}`, `· ${RULE}`];
  const sorted = async (items: Locator) => (await items.allTextContents()).sort();
  await expect.poll(() => sorted(page.locator('main').getByRole('listitem').filter({ hasText: /^· / }))).toEqual(told);

  // The run's own lesson comes by itself, and doesn't make its reply stale.
  await button('More room actions').click();
  await page.getByRole('menu').getByText('Memory', { exact: true }).click();
  const drawer = page.getByRole('complementary', { name: 'Memory' });
  await tab('Workspace').click();
  await drawer.getByText('Learned from run').waitFor();
  await tab('Agent').click();
  await drawer.getByText(/^2 memories · /).waitFor();
  await expect.poll(() => sorted(drawer.getByRole('listitem'))).toEqual(told);
  expect(await page.getByText(/changed afterwards|has changed since/).count()).toBe(0);

  const { memories } = await call('GET', `/brain/${orgId}/memories?q=retryWithBackoff`);
  await call('PATCH', `/brain/${orgId}/memories/${memories[0].id}`, { content: `${RULE_TEXT} Then a person is told.` });
  await drawer.getByText('Memory in a scope this run used changed afterwards.').waitFor();
  await page.getByText('Memory has changed since this reply').waitFor();

  await tab('Workspace').click();
  await card(RULE).getByText('Used in 1 run').waitFor();
  await card(RULE).getByText(RULE, { exact: true }).click();
  const runs = dialog().getByRole('region', { name: 'Used in runs' }).getByRole('listitem');
  await runs.waitFor();
  await expect.poll(() => runs.textContent()).toContain(`Room · ${roomId.slice(0, 14)}stale`);
  // Escape closes one layer.
  await leaveDialog(() => page.keyboard.press('Escape'));
  await expect.poll(() => drawer.isVisible()).toBe(true);
});

it('an empty /remember is refused in plain view, and the refusal goes with the next try', async () => {
  await showPage(page, `/room/${roomId}`);
  await openAgentChat(page);
  const refusal = page.getByText('Write the fact after /remember.');
  await send(page, '/remember');
  await refusal.waitFor();
  await expect.poll(() => page.getByLabel('Message the agent').inputValue()).toBe('/remember');
  expect(await page.getByRole('listbox', { name: 'Commands' }).count()).toBe(0);
  await send(page, '/remember Deploys happen on Tuesdays.');
  await page.getByText('Saved to this room’s memory: Deploys happen on Tuesdays.').waitFor();
  expect(await refusal.count()).toBe(0);
});

it('a lesson is forgotten, and a member’s suggestion replaces a memory once an admin accepts', async () => {
  await knowledge('learned');
  await button('Forget').click();
  await leaveDialog(() => button('Forget', dialog()).click());
  await page.getByText('Nothing learned').waitFor();

  const suggestion = note('Payout retries, revised', { content: RULE_TEXT.replace('three', 'five') });
  await member.call('POST', `/brain/${orgId}/memories`, suggestion);
  await button('Review').click();
  const duplicate = dialog().locator('section > div', { has: page.getByText(RULE, { exact: true }) });
  await leaveDialog(() => button('Accept & supersede', duplicate).click());

  await tab('Graph').click();
  await page.getByRole('img', { name: 'Memory graph' }).locator('line[marker-end]').waitFor({ state: 'attached' });
});

it('an issue’s run gets the same, and its page shows what it taught', async () => {
  model.play([{ shell: `printf 'export const tries = 5;\\n' > retry.ts` }, 'Payouts are tried five times.']);
  const work = { backend: 'claude-code', machineId, autoStart: false };
  const issue = await call('POST', '/issues', {
    orgId,
    title: 'Fix the failing payout retries',
    repoUrl: REPO_URL,
    ...work,
  });
  await showPage(page, `/issues/${issue.id}`);
  await page.getByText('No issue memory yet').waitFor();
  await button('Run now').click();
  await page.getByRole('region', { name: 'Issue memory' }).getByText('Issue outcome').first().waitFor();
  expectOnlyTheRightMemories();

  await knowledge('activity');
  await page.getByText(/^Issue run · 2 memories/).waitFor();
});

it('a space tells its people as soon as its chat is captured', async () => {
  const other = (await call('POST', '/rooms', { name: 'Support', orgId })).id;
  await showPage(page, `/room/${other}`);
  await composerIn(page).waitFor();
  await call('PATCH', `/brain/${orgId}/settings`, { spaceCapture: true });
  await page.getByText('Space chat is summarized into team memory.').waitFor();
});
