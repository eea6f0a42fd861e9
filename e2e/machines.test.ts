import { execFileSync } from 'node:child_process';
import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import type { Socket } from 'socket.io-client';
import { expect, onTestFinished, test } from 'vitest';
import { createPerson } from '../src/server/accounts/people';
import { issueToken } from '../src/server/accounts/tokens';
import { openDatabase } from '../src/server/core/database';
import { enter, NEW_AGENT } from '../src/server/testing/room';
import { clientOf } from '../src/server/testing/server';
import { agentToolsBin, startStubModel, useStubModel } from '../test/agent-tools';
import { createBareMachine } from '../test/bare-machine';
import { callAsPerson } from './agent-app';
import { type DesktopApp, signIn, startDesktopApp } from './desktop-app';

const TEAM_KEY = 'sk-ant-team-0123456789';

async function addMember(app: DesktopApp, teamId: string, name: string) {
  const db = openDatabase(join(app.home, 'server', 'server.db'));
  const { id } = createPerson(db, { email: `${name.toLowerCase()}@example.com`, name, password: 'none' })!;
  const sockets: Socket[] = [];
  const member = clientOf(app.serverUrl, issueToken(db, id), sockets);
  db.close();
  onTestFinished(() => sockets.forEach((socket) => void socket.disconnect()));
  const { invite } = await callAsPerson(app, 'POST', `/orgs/${teamId}/invites`, {});
  await member.call('POST', `/orgs/invites/${invite.code}/join`);
  return member;
}

test('a build server joins by the dialog’s command, works for a teammate, and is revoked', async ({ skip }) => {
  const tools = await agentToolsBin();
  if (!tools) skip('no registry to install the agent tools from');
  const [app, vm, model] = await Promise.all([startDesktopApp(), createBareMachine(), startStubModel()]);
  onTestFinished(async () => {
    vm.remove();
    await Promise.all([app.close(), model.stop()]);
  });
  Object.assign(vm.env, useStubModel(vm.home, model.url), { npm_config_offline: 'false' });
  // This home has no .profile, so a login shell doesn't know the folder that the tool goes into.
  vm.write('vendors/claude.ai', `ln -s '${join(tools!, 'claude')}' ~/.local/bin/claude`);
  const [allowed, outside] = [join(vm.home, 'code'), join(vm.home, 'private')];
  for (const folder of [allowed, outside]) mkdirSync(folder);
  execFileSync('git', ['init', '-q', allowed]);

  await signIn(app, { email: 'owner@example.com', name: 'Owner' });
  const teamId: string = (await callAsPerson(app, 'POST', '/orgs', { name: 'Platform' })).org.id;
  await callAsPerson(app, 'PUT', `/orgs/${teamId}/anthropic-key`, { apiKey: TEAM_KEY });
  const builder = await addMember(app, teamId, 'Builder');
  await addMember(app, teamId, 'Tester');
  const bystander = await addMember(app, teamId, 'Bystander');
  const page = await app.page();
  await page.evaluate(`localStorage.setItem('plove:selectedWorkspace', '${teamId}')`);
  await page.reload();
  await page.locator('nav').getByText('Machines', { exact: true }).click();
  await page.getByText('This computer', { exact: true }).waitFor();

  const dialog = page.getByRole('dialog');
  await page.getByRole('button', { name: 'Add machine' }).click();
  await dialog.getByRole('button', { name: /^Team machine/ }).click();
  await dialog.getByLabel('Name').fill('build-server');
  await dialog.getByRole('button', { name: 'Get setup command' }).click();
  await dialog.getByText('Only the computer that runs this server can connect').waitFor();
  expect(await vm.run(await dialog.locator('pre').innerText())).toMatchObject({ status: 0 });
  await dialog.getByRole('heading', { name: 'build-server is connected' }).waitFor();
  await dialog.getByTitle(/^Claude Code · \d/).waitFor();
  await dialog.getByRole('button', { name: 'Done' }).click();

  // In one step: the closed dialog gives the focus back. What the card shows lies over its button.
  await page.getByRole('button', { name: /^build-server, Online/ }).dispatchEvent('click');
  const drawer = page.getByRole('dialog', { name: 'build-server', exact: true });
  await drawer.getByLabel('Folder to allow').fill(allowed);
  await page.keyboard.press('Enter');
  await drawer.getByText('Selected people').click();
  for (const name of ['Builder', 'Tester']) await drawer.getByText(name, { exact: true }).click();
  await drawer.getByRole('button', { name: 'Save changes' }).click();
  await drawer.getByText('2 people').waitFor();
  expect((await bystander.call('GET', '/machines')).body.machines).toEqual([]);

  const [{ id: machineId }] = (await builder.call('GET', '/machines')).body.machines;
  const roomId = (await builder.call('POST', '/rooms', { name: 'Nightly', orgId: teamId, visibility: 'team' })).body.id;
  const addAgent = (repoPath: string) =>
    builder.call('POST', `/rooms/${roomId}/agents`, { ...NEW_AGENT, machineId, repoPath });
  expect((await addAgent(outside)).body.error).toContain("outside this machine's allowed folders");
  const agentId = (await addAgent(allowed)).body.id;
  model.play([{ shell: 'touch started; sleep 600' }]);
  (await enter(builder, roomId)).socket.emit('plove-message', agentId, 'Build it', null);
  await expect.poll(() => vm.has('code/started')).toBe(true);
  expect(new Set(model.requests.map(({ key }) => key))).toEqual(new Set([TEAM_KEY]));
  await drawer.getByRole('link', { name: 'Nightly @Bolt' }).waitFor();

  await drawer.getByRole('button', { name: 'Revoke' }).click();
  await page.getByRole('dialog', { name: 'Revoke build-server?' }).getByRole('button', { name: 'Revoke' }).click();
  await page.getByText('No shared machines in Platform yet').waitFor();
  await expect.poll(vm.processes).toEqual([]);
  expect(vm.has('.config/plove/machine.json')).toBe(false);
  expect((await vm.run('nuvra service logs')).output).toContain('This machine was removed from Nuvra.');
}, 600_000);
