/** A desktop with a screen and nothing else: no program that registers links, no session bus, no tray. */
import { type ChildProcess, spawn, spawnSync } from 'node:child_process';
import { once } from 'node:events';
import { mkdirSync, readdirSync, symlinkSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, beforeEach, expect, it } from 'vitest';
import { makeRepo } from '../src/main/worker/testing/git-fixture';
import { agentToolsBin, startStubModel, useStubModel } from '../test/agent-tools';
import { addAgent } from './add-agent-form';
import { send } from './agent-app';
import { type DesktopApp, showSessions, signIn, startDesktopApp } from './desktop-app';

const hasTools = ['Xvfb', 'xdotool'].every((tool) => !spawnSync(tool, ['-help']).error);

let screen: ChildProcess | undefined;
let display: string;
let model: Awaited<ReturnType<typeof startStubModel>>;
let app: DesktopApp;

/** A search path with the system's programs except those of the desktop. */
function barePath(home: string, agentTools: string): string {
  const bin = join(home, 'bin');
  mkdirSync(bin);
  const programs = new Map([
    ...readdirSync('/usr/bin').map((name) => [name, '/usr/bin'] as const),
    ['node', dirname(process.execPath)],
    ['claude', agentTools],
  ]);
  for (const [name, folder] of programs) {
    if (!/^(xdg|dbus)-/.test(name)) symlinkSync(join(folder, name), join(bin, name));
  }
  writeFileSync(join(home, '.profile'), `PATH="${bin}"\n`);
  return bin;
}

beforeAll(async () => {
  const agentTools = hasTools && (await agentToolsBin());
  if (!agentTools) return;
  screen = spawn('Xvfb', ['-displayfd', '1', '-screen', '0', '1600x1000x24'], { stdio: ['ignore', 'pipe', 'ignore'] });
  display = `:${String(await once(screen.stdout!, 'data')).trim()}`;
  model = await startStubModel();
  const env: Record<string, string> = { DISPLAY: display, XDG_RUNTIME_DIR: '' };
  app = await startDesktopApp({
    env,
    prepare: (home) => {
      Object.assign(env, useStubModel(home, model.url), { PATH: barePath(home, agentTools) });
      makeRepo(join(home, 'project'), { 'README.md': 'One\n' });
    },
    // As left by a second display that is gone.
    prepareUserData: (file) => writeFileSync(file('window.json'), '{"x":-1100,"y":40,"width":1200,"height":800}'),
  });
}, 600_000);
afterAll(async () => {
  await app?.close();
  model?.stop();
  screen?.kill();
});
beforeEach(({ skip }) => {
  if (!app) skip('needs Xvfb, xdotool and the agent tools');
});

const xdotool = (...args: string[]) =>
  spawnSync('xdotool', args, { env: { ...process.env, DISPLAY: display }, encoding: 'utf8' }).stdout.trim();

/** The browser's notices are windows of their own; with no app window open, they are all that the screen shows. */
const notices = () => xdotool('search', '--onlyvisible', '--maxdepth', '1', '--name', '').split('\n').slice(1);

/** Clicks until the notice, which slides in, has taken it, and answers the window that it opens. */
async function clickNotice(): Promise<Page> {
  const click = () => {
    const [notice] = notices();
    if (notice && app.pages().length === 0) xdotool('mousemove', '--window', notice, '120', '45', 'click', '1');
    return app.pages().length;
  };
  await expect.poll(click, { interval: 1000 }).toBe(1);
  return app.page();
}

it('opens its window on the screen although the saved place is far off it', async () => {
  const page = await app.page();
  await expect.poll(() => page.evaluate('outerWidth')).toBe(1200);
  expect(await page.evaluate('screenX')).toBeGreaterThanOrEqual(0);
});

it('signs up in a window of its own, goes on without a window, and a notice leads back to the waiting agent', async () => {
  await signIn(app, { email: 'owner@example.com', name: 'Owner' });
  expect(app.opened()).toEqual([]);
  await expect.poll(app.signInWindow).toBeUndefined();
  let page = await app.page();
  await page.getByRole('button', { name: 'New session' }).first().click();
  await page.getByLabel('Session name').fill('Greetings');
  await page.getByLabel('Approval gates').selectOption('all');
  await page.getByRole('button', { name: 'Create session' }).click();
  await addAgent(app, 'Bolt', 'Claude Code');

  // The model holds its answer back until the window has gone, and the person with it.
  let answer = () => {};
  const windowGone = new Promise<void>((resolve) => {
    answer = resolve;
  });
  model.play([() => windowGone.then(() => ({ shell: 'touch approved' })), { say: 'All done.' }]);
  await send(page, 'Make the file');
  await expect.poll(() => model.requests.length).toBeGreaterThan(0);
  await showSessions(page);
  await page.getByRole('link', { name: 'Greetings' }).first().waitFor();
  await page.close();

  // The first close says that Nuvra goes on; the second says nothing, so the next notice is the agent's.
  page = await clickNotice();
  await page.getByRole('heading', { name: 'Teams' }).waitFor();
  await page.close();
  await expect.poll(notices).toEqual([]);
  answer();

  page = await clickNotice();
  await page.getByRole('heading', { name: 'Greetings' }).waitFor();
  await page.getByRole('button', { name: 'Allow once' }).click();
  await page.getByText('All done.').waitFor();
});

it('ends a run at once when a quit kills it', async () => {
  let page = await app.page();
  model.play([{ shell: 'touch never' }]);
  await send(page, 'Make another');
  await page.getByText('Allow Bash to run?').waitFor();
  await app.restart();
  page = await app.page();
  await page.getByText('was quit or paused while the agent worked.').first().waitFor();
  // The offline copy shows first, and the quit may have closed the page between the run's end and its request's.
  await page.getByText('Allow Bash to run?').waitFor({ state: 'detached' });
});
