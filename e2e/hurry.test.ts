/** People in a hurry press twice, late and where a button has just been. Real mouse and keys, in places noted before. */
import { join } from 'node:path';
import type { Locator, Page } from 'playwright-core';
import { io, type Socket } from 'socket.io-client';
import { afterAll, beforeAll, beforeEach, expect, it } from 'vitest';
import { HAND_MS } from '../src/common/durations';
import type { ReviewPing } from '../src/common/rooms';
import { commitFiles, makeRepo, runGit, writeFiles } from '../src/main/worker/testing/git-fixture';
import { agentToolsBin, type StubModel, startStubModel } from '../test/agent-tools';
import { openRoom, startAppWithTools, tokenOf } from './agent-app';
import { type DesktopApp, showPage, signIn } from './desktop-app';
import { answerBox } from './message-box';
import { openPanelTab, panelOf, terminalShows, typeLine } from './panel-steps';

let bin: string | null;
let model: StubModel;
let app: DesktopApp;
let page: Page;
let project: string;
let remote: string;
let roomId: string;
let colleague: Socket;

beforeAll(async () => {
  bin = await agentToolsBin();
  if (!bin) return;
  model = await startStubModel();
  app = await startAppWithTools(bin, model.url, (home) => {
    project = makeRepo(join(home, 'project'), { 'notes.txt': 'One\n' });
    remote = join(home, 'remote');
    runGit(home, 'clone', '-q', '--bare', project, remote);
    runGit(project, 'remote', 'add', 'origin', remote);
    runGit(project, 'fetch', '-q');
    runGit(project, 'branch', '-q', '-u', `origin/${runGit(project, 'branch', '--show-current')}`);
    writeFiles(home, { '.gitconfig': '[user]\nname = Owner\nemail = owner@example.com\n' });
  });
  await signIn(app, { email: 'owner@example.com', name: 'Owner' });
  page = await app.page();
  ({ roomId } = await openRoom(app, 'Hurry', [{ label: 'Bolt', backend: 'claude-code' }]));
}, 600_000);
afterAll(async () => {
  colleague?.disconnect();
  await app?.close();
  model?.stop();
});
beforeEach(({ skip }) => {
  if (!bin) skip('no registry to install the agent tools from');
});

const button = (name: string, within: Page | Locator = page) => within.getByRole('button', { name, exact: true });
const says = (text: string) => panelOf(page).getByText(text, { exact: true }).waitFor();

async function placeOf(target: Locator): Promise<[x: number, y: number]> {
  const { x, y, width, height } = (await target.boundingBox())!;
  return [x + width / 2, y + height / 2];
}

/** Makes the moment in which what has moved takes no press last until `letGo`: a busy computer clicks late. */
const holdMoment = () =>
  page.evaluate(`{
    const { setTimeout: start } = window;
    const held = [];
    window.setTimeout = (run, ms, ...rest) => (ms === ${HAND_MS} ? (held.push(run), -1) : start(run, ms, ...rest));
    window.letGo = () => {
      window.setTimeout = start;
      for (const run of held) run();
    };
  }`);
const letGo = () => page.evaluate('letGo()');

it('unticks the files that one means', async () => {
  writeFiles(project, Object.fromEntries(['a', 'b', 'c', 'd', 'e'].map((name) => [`${name}.txt`, name])));
  await openPanelTab(page, 'Git');
  await says('Uncommitted · 5');
  const boxes = panelOf(page).getByRole('checkbox');
  const places = await Promise.all([0, 1, 2, 3, 4].map((at) => placeOf(boxes.nth(at))));
  for (const place of places) await page.mouse.click(...place);
  // By now git lists them in another order.
  await expect.poll(() => button('Fetch').isEnabled()).toBe(true);
  for (const place of places.slice(0, 2)) await page.mouse.click(...place);
  await panelOf(page).getByLabel('Commit message').fill('WIP: half of an idea');
  await button('Commit staged').click();
  await says('Uncommitted · 2');
  expect(runGit(project, 'show', '--name-only', '--format=', 'HEAD').split('\n')).toEqual(['c.txt', 'd.txt', 'e.txt']);
});

it('publishes nothing when “Pull” is pressed again and again', async () => {
  const other = join(app.home, 'other');
  runGit(app.home, 'clone', '-q', remote, other);
  commitFiles(other, 'Theirs', { 'theirs.txt': 'Theirs\n' });
  runGit(other, 'push', '-q');
  runGit(project, 'clean', '-fdq');
  await button('Fetch').click();
  await says('1 behind');
  await expect.poll(() => button('Pull').isEnabled()).toBe(true);
  const place = await placeOf(button('Pull'));
  await page.mouse.click(...place, { clickCount: 2 });
  await panelOf(page).getByText('1 behind').waitFor({ state: 'detached' });
  await expect.poll(() => button('Pull').isEnabled()).toBe(true);
  await page.mouse.click(...place);
  await expect.poll(() => button('Pull').isEnabled()).toBe(true);
  expect(runGit(remote, 'log', '--format=%s')).toBe('Theirs\nStart');
});

it('starts an agent by a double click, and orders nothing when it ends under the hand', async () => {
  let finish = (_: string) => {};
  const end = new Promise<string>((done) => (finish = done));
  const calls = ['one', 'two'].map((name) => ({ write: `${name}.md`, content: 'New\n' }));
  model.play([{ calls }, () => end]);
  await page.getByLabel('Message the agent').fill('Write');
  const place = await placeOf(button('Send prompt'));
  await page.mouse.click(...place, { clickCount: 2 });
  await expect.poll(() => button('Stop generating').isEnabled()).toBe(true);

  await page.getByLabel('Message the agent').fill('Then delete all of the old');
  await holdMoment();
  await page.mouse.move(...(await placeOf(button('Stop generating'))));
  finish('Both are written.');
  await button('Send prompt').and(page.locator('[aria-busy=true]')).waitFor();
  await page.mouse.down();
  await page.mouse.up();
  await letGo();
  await expect.poll(() => button('Send prompt').isEnabled()).toBe(true);
  expect(await page.getByLabel('Message the agent').inputValue()).toBe('Then delete all of the old');
  expect(model.requests.filter(({ prompt }) => prompt.includes('Then delete'))).toEqual([]);
});

it('shows no change that was taken back', async () => {
  await page.getByText('2 files changed').waitFor();
  const calls = page.locator('[data-row^="tools-"]').last();
  const group = calls.getByRole('button', { name: /^Used|^Edited|^Created|^Wrote/ }).first();
  if ((await group.getAttribute('aria-expanded')) === 'false') await group.click();
  await button('Revert').first().click();
  await button('Yes').click();
  await page.getByText('1 file changed').waitFor();
});

it('dismisses the request for review that one has read, and none that slides into its place', async () => {
  const auth = { token: await tokenOf(app) };
  colleague = io(app.serverUrl, { query: { roomId, name: 'Owner' }, auth, transports: ['websocket'] });
  const pings: ReviewPing[] = [];
  colleague.on('review-flagged', (ping) => pings.push(ping));
  for (const note of ['First', 'Second']) colleague.emit('flag-review', { note });
  const banner = (note: string) => page.locator('#review-pings section').filter({ hasText: note });
  await Promise.all(['First', 'Second'].map((note) => banner(note).waitFor()));
  await expect.poll(() => button('Dismiss').first().isEnabled()).toBe(true);
  const place = await placeOf(button('Dismiss').first());
  const [upper, lower] =
    (await banner('First').boundingBox())!.y < place[1] ? ['First', 'Second'] : ['Second', 'First'];
  await holdMoment();
  colleague.emit('dismiss-review', pings.find(({ note }) => note === upper)!.id);
  await banner(upper!).waitFor({ state: 'detached' });
  await page.mouse.click(...place);
  await letGo();
  await expect.poll(() => button('Dismiss').isEnabled()).toBe(true);
  await page.mouse.click(...place);
  await banner(lower!).waitFor({ state: 'detached' });
});

it('a question stands until it was read, also the one about what a terminal runs', async () => {
  await openPanelTab(page, 'Terminal');
  await terminalShows(page, /[$#]/);
  await typeLine(page, 'echo star""ted; tail -f /dev/null');
  await terminalShows(page, 'started');
  const question = page.locator('nuvra-dialog');
  const quit = page.getByRole('menuitem', { name: 'Quit Nuvra' });
  const hurries = [
    async () => {
      await quit.focus();
      await page.keyboard.press('Enter');
      await question.waitFor({ state: 'attached' });
      await page.keyboard.press('Enter');
    },
    async () => page.mouse.click(...(await placeOf(quit)), { clickCount: 2 }),
  ];
  for (const hurry of hurries) {
    await holdMoment();
    await page.getByRole('button', { name: 'Account menu' }).click();
    await hurry();
    await question.waitFor({ state: 'attached' });
    await letGo();
    await answerBox(page, 'Stay');
    await question.waitFor({ state: 'detached' });
  }
  await typeLine(page, '\x03');

  await showPage(page, '/issues');
  await page.mouse.click(...(await placeOf(button('New issue'))), { clickCount: 2 });
  await page.getByLabel('Issue title').fill('Still here');
});
