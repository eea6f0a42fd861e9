import { execFileSync } from 'node:child_process';
import { appendFileSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, beforeEach, expect, it } from 'vitest';
import { makeRepo } from '../src/main/worker/testing/git-fixture';
import { agentToolsBin, type StubModel, startStubModel } from '../test/agent-tools';
import { openRoom, send, startAppWithTools } from './agent-app';
import { type DesktopApp, signIn } from './desktop-app';

const FILES = ['a.txt', 'b.txt', 'c.txt'];
const LONG = { timeout: 120_000 };

let bin: string | null;
let model: StubModel;
let app: DesktopApp;
let page: Page;

beforeAll(async () => {
  bin = await agentToolsBin();
  if (!bin) return;
  model = await startStubModel();
  const files = Object.fromEntries(FILES.map((file) => [file, 'old\n']));
  app = await startAppWithTools(bin, model.url, (home) => makeRepo(join(home, 'project'), files));
  await signIn(app, { email: 'owner@example.com', name: 'Owner' });
  page = await app.page();
}, 600_000);
afterAll(async () => {
  await app?.close();
  model?.stop();
});
beforeEach(({ skip }) => {
  if (!bin) skip('no registry to install the agent tools from');
});

/** A new session in which an agent of that tool plays the model's script to its end. */
async function runIn(session: string, backend: string) {
  await openRoom(app, session, [{ label: 'Bolt', backend }]);
  await send(page, 'Go');
  await page.getByText('That is all.').waitFor(LONG);
  await page.getByLabel('Agent is working').waitFor({ state: 'detached' });
}

async function openGroups(window: Page) {
  const groups = window.getByRole('button', { name: /^Used \d+ tool/ });
  await groups.first().waitFor();
  for (const group of await groups.all())
    if ((await group.getAttribute('aria-expanded')) === 'false') await group.click();
}

it('takes an edit back in every window and leaves what people wrote; a refusal stands beside its button', async () => {
  model.play([...FILES.flatMap((file) => [{ read: file }, { edit: file, from: 'old', to: 'new' }]), 'That is all.']);
  await runIn('Edits', 'claude-code');
  await page.evaluate('void window.ploveDesktop.openWindow("/dashboard?all=1")');
  await expect.poll(() => app.pages().length).toBe(2);
  const second = app.pages().find((each) => each !== page)!;
  await second.getByRole('link', { name: 'Edits' }).first().click();
  for (const window of [page, second]) await openGroups(window);

  const project = join(app.home, 'project');
  const revert = async (index: number) => {
    await page.getByRole('button', { name: 'Revert', exact: true }).nth(index).click();
    await page.getByRole('button', { name: 'Yes' }).click();
  };
  await page.getByRole('button', { name: 'Edited a.txt' }).click();
  await page.locator('.diff-line.add', { hasText: 'new' }).waitFor();
  appendFileSync(join(project, 'a.txt'), 'by hand\n');
  await revert(0);
  for (const window of [page, second]) await window.getByText('Edited a.txt (reverted)').waitFor();

  const identity = ['-c', 'user.name=Owner', '-c', 'user.email=owner@example.com'];
  execFileSync('git', [...identity, 'commit', '-qm', 'Keep it', 'b.txt'], { cwd: project });
  await revert(0);
  await page.getByText('Edited b.txt (reverted)').waitFor();
  writeFileSync(join(project, 'c.txt'), 'mine\n');
  await revert(0);
  await page.getByRole('alert').getByText('What this edit wrote in c.txt was changed since').waitFor();
  expect(FILES.map((file) => readFileSync(join(project, file), 'utf8'))).toEqual(['old\nby hand\n', 'old\n', 'mine\n']);
  expect(await second.getByRole('button', { name: 'Revert', exact: true }).count()).toBe(1);
  expect(await page.getByText('Error', { exact: true }).count()).toBe(0);

  // What was taken back is no change any more.
  await page.getByRole('button', { name: '1 file changed' }).click();
  await page.getByRole('button', { name: /^c\.txt \+1/ }).waitFor();
  expect(await page.getByRole('button', { name: /^[ab]\.txt \+1/ }).count()).toBe(0);
  await second.close();
});

it.each(['claude-code', 'codex', 'opencode'])('%s mends a refused visual, and the chart is drawn', async (backend) => {
  const visual = (height: number) => {
    const series = [{ name: 'Commits', values: [3, 5] }];
    const chart = {
      type: 'Chart',
      props: { kind: 'bar', title: 'The week', labels: ['Mon', 'Tue'], series, height },
    };
    return {
      mcp: 'plove_room',
      tool: 'plove_show_visual',
      args: { spec: { root: 'week', elements: { week: chart } } },
    };
  };
  model.play([{ mcp: 'plove_room', tool: 'plove_visual_catalog' }, visual(900), visual(200), 'That is all.']);
  await runIn(`Visual of ${backend}`, backend);
  const [catalog, refusal] = model.requests.at(-1)!.results.filter(({ tool }) => tool.includes('visual'));
  expect(catalog!.text).toMatch(/## Card.*## Table.*## Timeline/s);
  expect(refusal!.text).toMatch(/week\\?" \(Chart\), props\.height: .*420/);
  await expect
    .poll(() => page.getByRole('figure', { name: 'The week' }).locator('.recharts-bar-rectangle').count())
    .toBe(2);
  await openGroups(page);
  await page.getByRole('button', { name: 'Show Visual (error)' }).click();
  await page.getByText('The visual was not shown').waitFor();
  await expect.poll(() => page.getByText('error', { exact: true }).count()).toBe(1);
});
