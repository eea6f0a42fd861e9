/** Two people on two computers, with unfinished work of their own, and a morning in which much comes between. */
import { execFileSync } from 'node:child_process';
import { appendFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Locator, Page } from 'playwright-core';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { agentToolsBin, type StubModel, startStubModel } from '../test/agent-tools';
import { type StubGithub, startStubGithub } from '../test/stub-github';
import { writeToolWrappers } from '../test/tool-wrappers';
import { callAsPerson, composerIn, onlineMachineId, openAgentChat, send, startAppWithTools } from './agent-app';
import { type DesktopApp, showSessions, signIn } from './desktop-app';
import { openPanelTab, panelOf } from './panel-steps';
import { createIssueAndRun, describeIssue, mergePullRequest } from './steps';

const REPOSITORY = 'acme/payouts';
const FILES = { 'retry.ts': 'export const tries = 1;\n', 'fees.ts': 'export const fee = 2;\n' };
const ISSUE = 'Wait before the next try';

let model: StubModel;
let github: StubGithub;
let owner: DesktopApp | undefined;
let colleague: DesktopApp | undefined;

beforeAll(async () => {
  const bin = await agentToolsBin();
  if (!bin) return;
  [model, github] = await Promise.all([startStubModel(), startStubGithub()]);
  github.createRepository(REPOSITORY, FILES);
  const prepare = (home: string) => {
    writeToolWrappers(join(home, 'bin'), { github });
    const person = ['-c', 'user.name=Person', '-c', 'user.email=person@example.com'];
    const url = `https://github.com/${REPOSITORY}`;
    execFileSync(join(home, 'bin/git'), ['clone', '-q', ...person, url, join(home, 'payouts')]);
  };
  const settings = { NUVRA_GITHUB_API: github.url, NUVRA_OPEN_SIGN_UP: '1' };
  owner = await startAppWithTools(bin, model.url, prepare, settings);
  colleague = await startAppWithTools(bin, model.url, prepare, {}, owner.serverUrl);
}, 600_000);
afterAll(async () => {
  await colleague?.close();
  await owner?.close();
  model?.stop();
  github?.stop();
});

const button = (within: Page | Locator, name: string) => within.getByRole('button', { name, exact: true });
const goTo = (page: Page, screen: string) => button(page.getByRole('navigation', { name: 'Pages' }), screen).click();
const writtenIn = async (page: Page) => (await composerIn(page).textContent())?.replace(/\s+/g, ' ');
const post = (page: Page, text: string) => page.locator('[data-post-key]', { hasText: text });
const changesOf = ({ home }: DesktopApp) =>
  execFileSync(join(home, 'bin/git'), ['diff'], { cwd: join(home, 'payouts'), encoding: 'utf8' })
    .split('\n')
    .filter((line) => /^[+-][^+-]/.test(line));

it('what two people write and begin is there in the end, once, whatever comes between', async ({ skip }) => {
  if (!owner || !colleague) return skip('no registry to install the agent tools from');
  await signIn(owner, { email: 'owner@example.com', name: 'Owner' });
  await signIn(colleague, { email: 'colleague@example.com', name: 'Colleague' });
  const call = (method: string, path: string, body?: object) => callAsPerson(owner!, method, path, body);
  const orgId = (await call('POST', '/orgs', { name: 'Acme' })).org.id;
  const { code } = (await call('POST', `/orgs/${orgId}/invites`, {})).invite;
  await callAsPerson(colleague, 'POST', `/orgs/invites/${code}/join`);
  await call('POST', '/workspace/github', { orgId, token: github.issueToken('acme-bot') });
  const roomId = (await call('POST', '/rooms', { name: 'Payouts', orgId })).id;
  const seat = { backend: 'claude-code', runtime: 'local', authMode: 'cli', modelId: 'auto', seedContext: false };
  const machineId = await onlineMachineId(owner);
  await call('POST', `/rooms/${roomId}/agents`, {
    ...seat,
    label: 'Bolt',
    machineId,
    repoPath: join(owner.home, 'payouts'),
  });
  let [mine, theirs] = [await owner.page(), await colleague.page()];
  for (const page of [mine, theirs]) {
    await page.evaluate(`localStorage.setItem('plove:selectedWorkspace', '${orgId}')`);
    await showSessions(page);
    await page.locator('main').getByRole('link', { name: 'Payouts' }).click();
    await composerIn(page).waitFor();
  }
  appendFileSync(join(owner.home, 'payouts/fees.ts'), '// half a thought\n');
  appendFileSync(join(colleague.home, 'payouts/retry.ts'), '// another half\n');

  // The server goes while an agent works and both are writing.
  let endRun = () => {};
  const end = new Promise<void>((done) => {
    endRun = done;
  });
  const edit = { edit: 'retry.ts', from: 'export const tries = 1;', to: 'export const tries = 3;' };
  model.play([
    { read: 'retry.ts' },
    edit,
    async () => {
      await end;
      return 'They are tried three times.';
    },
  ]);
  await openAgentChat(mine);
  await send(mine, 'Try failed payouts again');
  await mine.getByText('Edited retry.ts').first().waitFor();
  await expect.poll(() => model.requests.length).toBe(3);
  await composerIn(theirs).click();
  await theirs.keyboard.type('The server ');
  await owner.stopServer();
  for (const page of [mine, theirs]) await page.getByText('Reconnecting…').first().waitFor();
  await theirs.keyboard.type('was away ');
  await theirs.reload();
  await expect.poll(() => writtenIn(theirs)).toBe('The server was away ');
  endRun();
  await composerIn(mine).click();
  await mine.keyboard.type('And the fees ');
  await mine.close({ runBeforeUnload: true });
  await expect.poll(() => owner!.pages().length).toBe(0);
  await owner.restartServer();
  await owner.startAgain();
  mine = await owner.page();
  await mine.getByText('They are tried three times.').waitFor();
  await expect.poll(() => writtenIn(mine)).toBe('And the fees ');
  await composerIn(theirs).click();
  await theirs.keyboard.press('Control+End');
  await theirs.keyboard.type('for a minute');
  // Enter would do nothing until this window has its connection back, too.
  await button(theirs, 'Send prompt').click();
  await post(theirs, 'The server was away for a minute').waitFor();

  // Both turn to the same agent, and its edit is committed without what its owner has begun.
  model.play([{ read: 'fees.ts' }, 'It is 2.']);
  // Its last words come before its run has ended, and until then it takes nothing else.
  await mine.getByRole('button', { name: 'Send prompt', disabled: false }).waitFor();
  await send(theirs, '@Bolt how high is the fee?');
  await post(theirs, 'It is 2.').waitFor();
  await openPanelTab(mine, 'Git');
  const git = panelOf(mine);
  await git.getByLabel('Stage retry.ts', { exact: true }).click();
  await git.getByLabel('Unstage retry.ts', { exact: true }).waitFor();
  await git.getByLabel('Commit message').fill('Try three times');
  await git.getByRole('button', { name: 'Commit staged' }).click();
  await git.getByText('Uncommitted · 1').waitFor();
  expect(await writtenIn(mine)).toBe('And the fees ');

  // One files an issue, the other merges what comes of it.
  model.play([{ write: 'pause.ts', content: 'export const pause = 60;\n' }, 'It waits a minute.']);
  await goTo(theirs, 'Issues');
  await describeIssue(theirs, ISSUE, 'Banks are busy at night.');
  await button(theirs, REPOSITORY).waitFor();
  await theirs.getByRole('button', { name: /^Claude Code · on / }).waitFor();
  await createIssueAndRun(theirs, ISSUE);
  await theirs.getByRole('link', { name: 'Review PR' }).waitFor();
  await goTo(mine, 'Issues');
  await mine.locator('main').getByRole('link', { name: ISSUE }).first().click();
  await mine.getByRole('link', { name: 'Review PR' }).click();
  await mine.getByText('export const pause = 60;').waitFor();
  await mergePullRequest(mine);
  // An open issue is followed only while an agent works on it.
  await theirs.reload();
  await theirs.locator('main header').getByText('Done', { exact: true }).waitFor();

  model.play('All is quiet.');
  const triggers = [{ kind: 'manual', enabled: true }];
  const work = { backend: 'claude-code', modelId: 'auto', machineId, mode: 'auto', triggers };
  const report = { orgId, name: 'Morning report', prompt: 'Tell what is new.', ...work };
  await call('POST', '/automations', report);
  await goTo(mine, 'Automations');
  await mine
    .locator('main')
    .getByRole('link', { name: /Morning report/ })
    .click();
  await button(mine, 'Run now').click();
  await mine.locator('main').getByText('All is quiet.').first().waitFor();

  await goTo(theirs, 'Ardix');
  await theirs.getByRole('textbox', { name: 'Ask Ardix' }).fill('What shipped in the last 7 days?');
  await button(theirs, 'Send prompt').click();
  const answer = theirs.getByRole('article', { name: 'Answer', exact: true });
  await answer
    .getByRole('listitem')
    .filter({ hasText: `${ISSUE} (Issue done · Colleague` })
    .waitFor();

  // An update, and a member who has to go in the middle of a sentence.
  await owner.restart();
  mine = await owner.page();
  await goTo(mine, 'Teams');
  await expect.poll(() => writtenIn(mine)).toBe('And the fees ');
  await goTo(theirs, 'Teams');
  await composerIn(theirs).click();
  await theirs.keyboard.type('Before I go');
  const { members } = await call('GET', `/orgs/${orgId}/members`);
  const { userId } = members.find(({ name }: { name: string }) => name === 'Colleague');
  await call('DELETE', `/orgs/${orgId}/members/${userId}`);
  await theirs.getByText('You’re no longer in this workspace').waitFor();
  await theirs.getByText('Before I go').waitFor();

  const { messages } = await call('GET', `/rooms/${roomId}/export`);
  const said = messages.filter(({ role }: { role: string }) => role !== 'tool');
  expect(said.map(({ content }: { content: string }) => content.replace(/\s+/g, ' '))).toEqual([
    'Try failed payouts again',
    'They are tried three times.',
    'The server was away for a minute',
    'how high is the fee?',
    'It is 2.',
  ]);
  expect(changesOf(owner)).toEqual(['+// half a thought']);
  expect(changesOf(colleague)).toEqual(['+// another half']);
}, 900_000);
