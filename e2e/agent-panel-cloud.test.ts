import { realpathSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, beforeEach, expect, it } from 'vitest';
import { makeRemote, makeRepo, writeFiles } from '../src/main/worker/testing/git-fixture';
import { agentToolsBin, type StubModel, startStubModel } from '../test/agent-tools';
import { callAsPerson, openAgentChat, send, startAppWithTools } from './agent-app';
import { type DesktopApp, showSessions, signIn } from './desktop-app';
import { openPanelTab, panelOf, terminalOf, terminalShows, typeLine } from './panel-steps';

let bin: string | null;
let model: StubModel;
let app: DesktopApp;
let page: Page;

beforeAll(async () => {
  bin = await agentToolsBin();
  if (!bin) return;
  model = await startStubModel();
  const prepare = (home: string) =>
    makeRemote(home, 'team/project', makeRepo(join(home, 'start'), { 'README.md': 'One\n' }));
  app = await startAppWithTools(bin, model.url, prepare, { PATH: `${bin}:${process.env.PATH}` });
  await signIn(app, { email: 'owner@example.com', name: 'Owner' });
  const orgId = (await callAsPerson(app, 'POST', '/orgs', { name: 'Team' })).org.id;
  await callAsPerson(app, 'PUT', `/orgs/${orgId}/anthropic-key`, { apiKey: 'team-key-0123456789' });
  const roomId = (await callAsPerson(app, 'POST', '/rooms', { name: 'Session', orgId })).id;
  const seat = { label: 'Bolt', backend: 'claude-code', runtime: 'cloud', authMode: 'server' };
  const repoUrl = 'https://github.com/team/project';
  const { id } = await callAsPerson(app, 'POST', `/rooms/${roomId}/agents`, { ...seat, repoUrl });
  const env = { ANTHROPIC_BASE_URL: model.url, CLAUDE_CODE_DISABLE_NONESSENTIAL_TRAFFIC: '1' };
  const folder = join(realpathSync(app.home), 'server', 'agents', id);
  const trusted = { [join(folder, 'work', 'project')]: { hasTrustDialogAccepted: true } };
  writeFiles(join(folder, 'home'), {
    '.gitconfig': `[url "file://${app.home}/remotes/"]\ninsteadOf = https://github.com/\n`,
    '.claude/settings.json': JSON.stringify({ env }),
    // Asked about the folder, Claude Code undoes the keys of the first moment, and nothing shows when that is over.
    '.claude.json': JSON.stringify({ projects: trusted }),
  });
  page = await app.page();
  await page.evaluate(`localStorage.setItem('plove:selectedWorkspace', '${orgId}')`);
  await showSessions(page);
  await page.locator('main').getByRole('link', { name: 'Session' }).click();
  await openAgentChat(page);
}, 600_000);
afterAll(async () => {
  await app?.close();
  model?.stop();
});
beforeEach(({ skip }) => {
  if (!bin) skip('no registry to install the agent tools from');
});

const button = (name: string) => panelOf(page).getByRole('button', { name, exact: true });

it('a conversation goes on in Claude Code’s own terminal, and comes back into the chat once', async () => {
  model.play(({ prompt }) => (prompt.includes('And the second') ? 'The second is blue.' : 'The first is red.'));
  await send(page, 'Name the first colour');
  await page.getByText('The first is red.').waitFor();
  await page.getByRole('button', { name: 'Send prompt' }).waitFor();
  await openPanelTab(page, 'Terminal');
  await button('Continue chat here').click();

  // Whether to use the workspace's key is the person's to answer.
  await terminalShows(page, 'use this API key');
  await page.keyboard.press('ArrowUp');
  await terminalShows(page, /❯\s*Yes/);
  await page.keyboard.press('Enter');
  await terminalShows(page, 'The first is red.');
  await page.keyboard.insertText('And the second');
  await terminalShows(page, 'And the second');
  await page.keyboard.press('Enter');
  await terminalShows(page, 'The second is blue.');
  await typeLine(page, '/exit');
  await terminalShows(page, /--resume/);

  await button('Sync to chat').click();
  await panelOf(page).getByText('Added 2 messages to the chat').waitFor();
  await button('Sync to chat').click();
  await panelOf(page).getByText('Chat is up to date').waitFor();
  await button('Close panel').click();
  await expect.poll(() => page.getByText('The second is blue.').count()).toBe(1);
});

it('on a plan the link of the tool’s sign-in is offered, and a shell that has ended starts again', async () => {
  await callAsPerson(app, 'PUT', '/auth/cli-auth-mode', { provider: 'anthropic', mode: 'subscription' });
  await openPanelTab(page, 'Terminal');
  await button('New terminal').click();
  await button('Sign in to Claude').click();
  const link = panelOf(page).getByRole('link', { name: 'Open sign-in page' });
  await terminalShows(page, 'Paste code here');
  const printed = (await terminalOf(page).locator('.xterm-rows').textContent())!;
  await expect.poll(() => link.getAttribute('href')).toBe(/(https:\/\/claude\.\S+?)\s*Paste code/.exec(printed)![1]);

  await button('New terminal').click();
  await typeLine(page, 'exit');
  await button('Reconnect').click();
  await typeLine(page, 'echo ag""ain');
  await terminalShows(page, 'again');
});
