/** Two people whose agents work on their own computers, and what one does in the other's folder. */
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { makeRepo, writeFiles } from '../src/main/worker/testing/git-fixture';
import { NEW_AGENT } from '../src/server/testing/room';
import { callAsPerson, composerIn, onlineMachineId } from './agent-app';
import { type DesktopApp, showSessions, signIn, startDesktopApp } from './desktop-app';
import { openPanelTab, panelOf } from './panel-steps';

let vera: DesktopApp;
let tom: DesktopApp;
let veras: Page;
let toms: Page;
let roomId: string;

const folderOf = ({ home }: DesktopApp) => join(home, 'project');
const hasNotes = () => existsSync(join(folderOf(vera), 'notes.md'));

beforeAll(async () => {
  const prepare = (home: string) => {
    const folder = makeRepo(join(home, 'project'), { 'README.md': '# Payouts\n' });
    writeFiles(folder, { 'README.md': '# Payouts of today\n', 'notes.md': 'Never committed\n' });
  };
  vera = await startDesktopApp({ prepare, env: { NUVRA_OPEN_SIGN_UP: '1' } });
  tom = await startDesktopApp({ prepare, serverUrl: vera.serverUrl });
  await signIn(vera, { email: 'vera@example.com', name: 'Vera' });
  await signIn(tom, { email: 'tom@example.com', name: 'Tom' });
  const orgId = (await callAsPerson(vera, 'POST', '/orgs', { name: 'Acme' })).org.id;
  const { code } = (await callAsPerson(vera, 'POST', `/orgs/${orgId}/invites`, { role: 'admin' })).invite;
  await callAsPerson(tom, 'POST', `/orgs/invites/${code}/join`);
  const room = { name: 'Payouts', orgId, controlMode: 'open', approvalMode: 'off', visibility: 'team' };
  roomId = (await callAsPerson(vera, 'POST', '/rooms', room)).id;
  await callAsPerson(tom, 'POST', `/rooms/${roomId}/open`);
  for (const [app, label] of [
    [vera, 'Bolt'],
    [vera, 'Rivet'],
    [tom, 'Patch'],
  ] as const) {
    const seat = { ...NEW_AGENT, label, machineId: await onlineMachineId(app), repoPath: folderOf(app) };
    await callAsPerson(app, 'POST', `/rooms/${roomId}/agents`, seat);
  }
  [veras, toms] = [await vera.page(), await tom.page()];
  for (const page of [veras, toms]) {
    await page.evaluate(`localStorage.setItem('plove:selectedWorkspace', '${orgId}')`);
    await showSessions(page);
    await page.locator('main').getByRole('link', { name: 'Payouts' }).click();
    await composerIn(page).first().waitFor();
  }
}, 600_000);
afterAll(async () => {
  await tom?.close();
  await vera?.close();
});

const button = (name: string) => panelOf(toms).getByRole('button', { name, exact: true });
const dialog = () => toms.getByRole('dialog');
const answer = (name: string) => dialog().getByRole('button', { name, exact: true }).click();
/** In the other window, where the agent's chat stands open. */
const verasChat = (text: string | RegExp) => veras.getByRole('region', { name: 'Bolt' }).getByText(text);

it('whoever turns to #general sees that the panel shows a colleague’s folder, and is asked before it loses work', async () => {
  await toms.getByRole('region', { name: 'Bolt' }).getByLabel('Message the agent').click();
  await openPanelTab(toms, 'Git');
  await toms.getByRole('button', { name: 'Agents & spaces' }).click();
  await dialog().getByRole('button', { name: 'general', exact: true }).click();
  await dialog().waitFor({ state: 'detached' });
  await panelOf(toms).getByText('Bolt on Vera’s computer').waitFor();
  // She looks at the same folder by her other agent.
  await veras.getByRole('region', { name: 'Rivet' }).getByLabel('Message the agent').click();
  await openPanelTab(veras, 'Git');
  await panelOf(veras).getByText('notes.md').waitFor();

  await button('Stash').click();
  await dialog().getByText('They are on Vera’s computer').waitFor();
  await dialog().getByText('notes.md').waitFor();
  await answer('Cancel');
  expect(hasNotes()).toBe(true);
  await button('Stash').click();
  await answer('Stash');
  await verasChat('Tom stashed on Vera’s computer: notes.md, README.md.').waitFor();
  await panelOf(veras).getByText('Working tree clean.').waitFor();
  await panelOf(veras).getByRole('button', { name: 'Restore stash (1)' }).click();
  await expect.poll(hasNotes).toBe(true);
});

it('a card says who wants to delete a file, and is the only word about it', async () => {
  await callAsPerson(vera, 'PATCH', `/rooms/${roomId}/settings`, { approvalMode: 'all' });
  const row = panelOf(toms).locator('.group', { hasText: 'notes.md' });
  await row.hover();
  await row.getByRole('button', { name: 'Discard' }).click();
  await dialog().getByText('No commit has it').waitFor();
  await answer('Discard');
  await verasChat('Allow Tom’s git discard to run?').waitFor();
  await verasChat('rm "notes.md"').first().waitFor();
  await veras.getByRole('button', { name: 'Allow once' }).click();
  await expect.poll(hasNotes).toBe(false);
  await verasChat('Tom’s git discard').waitFor();
  expect(await verasChat(/^Tom discarded/).count()).toBe(0);
});
