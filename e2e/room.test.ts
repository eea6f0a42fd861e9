/*
 * Takes one person through the desktop app in a single long test, with the agent tools running
 * against a stub model. They make a session, approve or deny what two agents want to do, and find
 * everything again after restarts and without the server. Each stage builds on the one before, so
 * the steps can't be reordered or run alone.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, beforeEach, expect, it } from 'vitest';
import { makeRepo } from '../src/main/worker/testing/git-fixture';
import { agentToolsBin, startStubModel } from '../test/agent-tools';
import { addAgent } from './add-agent-form';
import { send, startAppWithTools } from './agent-app';
import { type DesktopApp, showSessions, signIn } from './desktop-app';

let bin: string | null;
let model: Awaited<ReturnType<typeof startStubModel>>;
let app: DesktopApp;

// The limit of 600,000 ms is ten minutes, because the agent tools may first have to be installed.
beforeAll(async () => {
  bin = await agentToolsBin();
  if (!bin) return;
  model = await startStubModel();
  app = await startAppWithTools(bin, model.url, (home) => makeRepo(join(home, 'project'), { 'README.md': 'One\n' }));
}, 600_000);
afterAll(async () => {
  await app?.close();
  model?.stop();
});
// Skips at run time, since bin is not known until beforeAll is through.
beforeEach(({ skip }) => {
  if (!bin) skip('no registry to install the agent tools from');
});

it('takes a new person from their first session to two agents side by side, and back there the next day', async () => {
  await signIn(app, { email: 'owner@example.com', name: 'Owner' });
  // Assigned anew after each restart of the app, which brings a new page.
  let page = await app.page();
  await page.getByRole('button', { name: 'New session' }).first().click();
  await page.getByLabel('Session name').fill('Greetings');
  await page.getByLabel('Approval gates').selectOption('all');
  await page.getByRole('button', { name: 'Create session' }).click();
  await addAgent(app, 'Bolt', 'Claude Code');

  // Every command and edit waits for the person, who sees what it would do.
  await send(page.locator('main'), 'Write a greeting file');
  // Who has gone elsewhere meanwhile is told, and led back.
  await page.getByRole('button', { name: 'Notifications' }).click();
  await page.getByRole('link', { name: 'Bolt asks to use Bash' }).click();
  await page.getByText('Allow Bash to run?').waitFor();
  // Exact, so the button's name must be back to the bare word, with nothing added to it.
  await page.getByRole('button', { name: 'Notifications', exact: true }).waitFor();
  await page.getByRole('button', { name: 'Allow once' }).click();
  await page.getByText('Allow Write to run?').waitFor();
  await page.getByText('hello world').waitFor();
  // The text is on view in the question while the file must not exist yet.
  expect(() => readFileSync(join(app.home, 'project', 'hello.txt'))).toThrow('ENOENT');
  // Covers Write alone: the Edit that follows still asks.
  await page.getByRole('button', { name: 'Always allow this session' }).click();
  await page.getByText('Allow Edit to run?').waitFor();
  await page.getByRole('button', { name: 'Allow once' }).click();
  await page.getByText('Done. I wrote').waitFor();
  // Write put "hello world" there and Edit changed its beginning, so this shows that both were
  // carried out.
  expect(readFileSync(join(app.home, 'project', 'hello.txt'), 'utf8')).toMatch(/^good morning world/);

  // A second agent stands beside the first and takes its reply over.
  await page.getByRole('button', { name: 'Add agent' }).last().click();
  await addAgent(app, 'Patch', 'Codex');
  const bolt = page.getByRole('region', { name: 'Bolt' });
  const patch = page.getByRole('region', { name: 'Patch' });
  // Sent from Bolt's pane, but the mention makes it appear in Patch's.
  await send(bolt, '@Patch check that');
  await patch.getByText('check that').waitFor();
  await patch.getByText('Allow Bash to run?').waitFor();
  await patch.getByRole('button', { name: 'Deny' }).click();
  await patch.getByText('denied by Owner').waitFor();

  // Server and app start anew, and everything stands where it was.
  await app.restartServer();
  // The locators bolt and patch belong to the old page, so both regions are looked up again below.
  await app.restart();
  page = await app.page();
  await page.getByRole('heading', { name: 'Greetings' }).waitFor();
  await page.getByRole('region', { name: 'Bolt' }).getByText('Done. I wrote').waitFor();
  await page.getByRole('region', { name: 'Patch' }).getByText('denied by Owner').waitFor();

  // On a train, without the server, yesterday's session can still be found and read.
  await showSessions(page);
  // The list must have loaded while the server can still answer, because after the stop the app
  // has only what it has kept.
  await page.getByRole('link', { name: 'Greetings' }).waitFor();
  await app.stopServer();
  // Restarted after the server is gone, so nothing can come from the memory of the old window.
  await app.restart();
  page = await app.page();
  await showSessions(page);
  await page.getByRole('link', { name: 'Greetings' }).click();
  await page.getByText('Done. I wrote').first().waitFor();
});
