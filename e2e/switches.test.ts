/*
 * Changes approval, plan mode and the pausing of local agents while a run is under way, and checks
 * what each change does to that run. The steps share one long-lived command, so their order
 * matters: it first waits for approval, then runs, and is still running when the agents are
 * paused.
 */
import { execFileSync } from 'node:child_process';
import { existsSync, mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { agentToolsBin, startStubModel } from '../test/agent-tools';
import { callAsPerson, openRoom, send, startAppWithTools } from './agent-app';
import { showPage, signIn } from './desktop-app';
import { answerBox } from './message-box';

test('what is switched while an agent works does what it says', async ({ skip }) => {
  const bin = await agentToolsBin();
  if (!bin) skip('no registry to install the agent tools from');
  // The new file shows from outside that the command has begun, and the long sleep keeps the run
  // active for the later steps.
  const model = await startStubModel([{ shell: 'touch started; sleep 600' }]);
  const app = await startAppWithTools(bin!, model.url, (home) => {
    mkdirSync(join(home, 'project'));
    execFileSync('git', ['init', '-q', join(home, 'project')]);
  });
  onTestFinished(async () => {
    await app.close();
    await model.stop();
  });
  await signIn(app, { email: 'owner@example.com', name: 'Owner' });
  const { roomId, agentIds } = await openRoom(app, 'Long work', [{ label: 'Bolt', backend: 'claude-code' }]);
  const page = await app.page();
  const change = (path: string, what: object) => callAsPerson(app, 'PATCH', `/rooms/${roomId}${path}`, what);
  await change('/settings', { approvalMode: 'all' });
  await send(page, 'Build it');
  await page.getByText('Allow Bash to run?').first().waitFor();
  const hasStarted = () => existsSync(join(app.home, 'project', 'started'));
  // The question is on screen, so the command is held back at this point. Only then does turning
  // approvals off prove that a waiting command is released too.
  expect(hasStarted()).toBe(false);
  await change('/settings', { approvalMode: 'off' });
  await expect.poll(hasStarted).toBe(true);
  await page.getByText('needed no approval any more').first().waitFor();
  await change(`/agents/${agentIds[0]}`, { planMode: true });
  await page.getByText('Bolt began this run without plan mode. It applies to its next run.').waitFor();

  await showPage(page, '/preferences');
  const local = page.getByRole('switch', { name: 'Run agents on this computer' });
  await local.click();
  await answerBox(page, 'Stay');
  await expect.poll(() => local.isChecked()).toBe(true);
  // Declining the pause leaves the switch on, the machine online and the run uninterrupted.
  expect((await callAsPerson(app, 'GET', '/machines')).machines).toMatchObject([{ online: true, activeRuns: 1 }]);
  await local.click();
  await answerBox(page, 'Pause agents');
  await expect.poll(async () => (await callAsPerson(app, 'GET', '/machines')).machines[0].online).toBe(false);

  await showPage(page, `/room/${roomId}`);
  const paused = page.getByText('Local agents are paused on this computer.');
  await paused.waitFor();
  await page.getByRole('button', { name: 'Resume' }).click();
  await paused.waitFor({ state: 'detached' });
  // The notice goes away in the page, while this asks the server whether the machine is back.
  await expect.poll(async () => (await callAsPerson(app, 'GET', '/machines')).machines[0].online).toBe(true);
  expect(await page.getByText('open Nuvra on it').count()).toBe(0);
}, 600_000);
