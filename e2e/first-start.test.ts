/**
 * A fresh person on a plain Linux desktop, which no opener of links recognises, with the clone in a folder whose name has
 * blanks, an umlaut and signs that mean something elsewhere. The packages and the build are those of the tests, since
 * fetching and making them takes minutes.
 */
import { type ChildProcess, execFile, execFileSync, spawn, spawnSync } from 'node:child_process';
import { once } from 'node:events';
import {
  appendFileSync,
  cpSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  readlinkSync,
  realpathSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join, resolve } from 'node:path';
import { createInterface } from 'node:readline';
import { promisify } from 'node:util';
import { spawn as openTerminal } from '@lydell/node-pty';
import type { Browser, Page } from 'playwright-core';
import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import { agentToolsBin, startStubModel, useStubModel } from '../test/agent-tools';
import { connectToBrowser, debugPortFile, debugPortOf, launchBrowser } from '../test/browser';
import { freePort } from '../test/free-port';
import { removeFolder } from '../test/remove-folder';
import { installTools, openRoom, send } from './agent-app';
import { createAccount } from './desktop-app';
import { answerBox } from './message-box';
import { openPanelTab, terminalShows, typeLine } from './panel-steps';

const root = resolve(import.meta.dirname, '..');
const NOT_OF_A_CLONE = ['.git', 'node_modules', 'dist', 'release'];

const bin = await agentToolsBin();
const hasOpener = ['xdg-open', 'xdg-mime'].every((tool) => !spawnSync(tool, ['--version']).error);

let folder: string;
let env: NodeJS.ProcessEnv;
const starts: ChildProcess[] = [];
const place = (...names: string[]) => join(folder, ...names);
const git = (cwd: string, ...args: string[]) => execFileSync('git', args, { cwd, env, stdio: 'pipe' });

beforeAll(async () => {
  folder = realpathSync(mkdtempSync(join(tmpdir(), 'nuvra-first-')));
  const home = place('home');
  mkdirSync(home);
  // Their web browser notes what it is to open.
  const browser = place('browser.sh');
  writeFileSync(browser, `#!/bin/sh\necho "$1" >> '${place('opened')}'\n`, { mode: 0o755 });
  mkdirSync(join(home, '.local/share/applications'), { recursive: true });
  const entry = `[Desktop Entry]\nType=Application\nName=Browser\nExec=${browser} %u\n`;
  writeFileSync(join(home, '.local/share/applications/browser.desktop'), entry);
  mkdirSync(join(home, '.config'));
  writeFileSync(join(home, '.config/mimeapps.list'), '[Default Applications]\nx-scheme-handler/http=browser.desktop\n');
  env = {
    HOME: home,
    SHELL: '/bin/sh',
    LANG: 'C.UTF-8',
    PATH: [dirname(process.execPath), '/usr/bin', '/bin'].join(':'),
    ...(process.env.NUVRA_BROWSER && { NUVRA_BROWSER: process.env.NUVRA_BROWSER }),
    // Whoever opens links wants to see a screen, while the browser draws on none.
    DISPLAY: 'none',
    NUVRA_BROWSER_ARGS: '--remote-debugging-port=0 --ozone-platform=headless --ozone-override-screen-size=1600,1000',
    NUVRA_SERVER_PORT: String(await freePort()),
  };
  writeFileSync(join(home, '.gitconfig'), '[user]\n\tname = Owner\n\temail = owner@example.com\n');

  const published = place('published');
  for (const name of readdirSync(root)) {
    if (!NOT_OF_A_CLONE.includes(name)) cpSync(join(root, name), join(published, name), { recursive: true });
  }
  git(published, 'init', '-q');
  git(published, 'add', '-A');
  git(published, 'commit', '-qm', 'All');
  mkdirSync(place('Büro & C# 100%'));
  git(folder, 'clone', '-q', published, clone());
  // Each by a link of its own, so that an installation here could not touch those of the tests.
  mkdirSync(clone('node_modules'));
  for (const name of readdirSync(join(root, 'node_modules'))) {
    symlinkSync(join(root, 'node_modules', name), clone('node_modules', name));
  }
  cpSync(join(root, 'dist'), clone('dist'), { recursive: true, verbatimSymlinks: true });
});
afterAll(async () => {
  for (const start of starts) start.kill();
  if (!folder) return;
  // One app has started itself again. The others may end by themselves meanwhile.
  spawnSync('kill', running().map(String));
  await vi.waitUntil(() => running().length === 0);
  removeFolder(folder);
});

/** The processes that have something of this test in their command line, or work there. */
function running(): number[] {
  const pids = readdirSync('/proc').filter((name) => /^\d+$/.test(name));
  return pids.map(Number).filter((pid) => {
    try {
      return (readFileSync(`/proc/${pid}/cmdline`, 'utf8') + readlinkSync(`/proc/${pid}/cwd`)).includes(folder);
    } catch {
      return false;
    }
  });
}

const clone = (...names: string[]) => place('Büro & C# 100%', 'nuvra', ...names);
const userData = () => place('home', '.config', 'Nuvra');

/** `npm start` in a terminal, unless told otherwise. */
function start(command = 'npm', args = ['start'], more: NodeJS.ProcessEnv = {}) {
  const child = spawn(command, args, { cwd: clone(), env: { ...env, ...more }, stdio: ['ignore', 'pipe', 'pipe'] });
  starts.push(child);
  const lines: string[] = [];
  for (const output of [child.stdout, child.stderr]) {
    createInterface({ input: output }).on('line', (line) => lines.push(line));
  }
  return { child, lines, ended: once(child, 'exit').then(([code]) => code) };
}

let inside: Browser | undefined;

const shownPage = () =>
  vi.waitUntil(() => {
    const pages = inside!.contexts().flatMap((context) => context.pages());
    return pages.find((page) => page.url() === 'http://nuvra.localhost/');
  });

/** The page in the window that a start has opened. */
async function openedPage(): Promise<Page> {
  const port = await vi.waitUntil(() => debugPortOf(userData()));
  // The next browser writes its own.
  rmSync(debugPortFile(userData()));
  inside = await connectToBrowser(port);
  return shownPage();
}

async function chooseQuit(page: Page): Promise<void> {
  await page.getByRole('button', { name: 'Account menu' }).click();
  await page.getByRole('menuitem', { name: 'Quit Nuvra' }).click();
}

async function quit(page: Page, { ended }: { ended: Promise<unknown> }): Promise<void> {
  await chooseQuit(page);
  expect(await ended).toBe(0);
  await inside?.close();
}

const lastWord = 'Nuvra is running.';

it.skipIf(!hasOpener)('starts, signs in, quits, starts again, and updates while it runs', async () => {
  const first = start();
  let page = await openedPage();
  await expect.poll(() => first.lines.at(-1)).toContain(lastWord);

  await page.getByRole('button', { name: 'Continue in browser' }).click();
  const address = await vi.waitUntil(() => existsSync(place('opened')) && readFileSync(place('opened'), 'utf8').trim());
  const browser = await launchBrowser();
  const tab = await browser.newPage();
  await tab.goto(address);
  await createAccount(tab, { email: 'owner@example.com', name: 'Owner' });
  const link = await tab.getByRole('link', { name: 'Open Nuvra' }).getAttribute('href');
  await browser.close();
  await promisify(execFile)('xdg-open', [link!], { env });
  await page.locator('nav').waitFor();
  await quit(page, first);

  const second = start();
  page = await openedPage();
  await page.getByText('owner@example.com').first().waitFor();

  appendFileSync(place('published/src/bridge/index.ts'), '\nObject.assign(globalThis, { isNew: true });\n');
  git(place('published'), 'commit', '-qam', 'New');
  git(clone(), 'pull', '-q');
  const newest = () => readlinkSync(clone('dist/newest'));
  const before = newest();
  const question = page.locator('nuvra-dialog');
  expect(await start().ended).toBe(0);
  expect(newest()).not.toBe(before);
  await question.waitFor({ state: 'attached' });
  await page.keyboard.press('Escape');
  await question.waitFor({ state: 'detached' });
  // What runs keeps its files, also those that it hasn't read yet.
  await page.reload();
  await page.getByText('owner@example.com').first().waitFor();
  expect(await page.evaluate('typeof isNew')).toBe('undefined');

  expect(await start().ended).toBe(0);
  await question.waitFor({ state: 'attached' });
  await answerBox(page, 'Restart');
  expect(await second.ended).toBe(0);
  await inside?.close();
  page = await openedPage();
  await page.getByText('owner@example.com').first().waitFor();
  expect(await page.evaluate('isNew')).toBe(true);
  await chooseQuit(page);
  await vi.waitUntil(() => running().length === 0);
  await inside?.close();
});

it.skipIf(!hasOpener || !bin)('agents have the settings of its terminal, and go on when that is closed', async () => {
  // Claude Code sets a GIT_EDITOR of its own for its commands.
  const ask = (file: string) => `(npm config get registry; env -u GIT_EDITOR git var GIT_EDITOR) > '${place(file)}'`;
  const answer = (file: string) =>
    vi.waitUntil(() => existsSync(place(file)) && /.*\n.*\n/.exec(readFileSync(place(file), 'utf8'))?.[0]);
  let finish = () => {};
  const lastStep = new Promise<string>((done) => {
    finish = () => done('Nobody stopped me.');
  });
  const model = await startStubModel([{ say: 'I look around.', shell: ask('agent') }, () => lastStep]);
  const home = place('home');
  const project = join(home, 'project');
  mkdirSync(project);
  writeFileSync(join(home, '.npmrc'), 'registry=http://127.0.0.1:9/home/');
  writeFileSync(join(project, '.npmrc'), 'registry=http://127.0.0.1:9/project/');
  installTools(bin!, home);
  const terminal = openTerminal('/bin/sh', [], { cwd: project, env: { ...env, ...useStubModel(home, model.url) } });
  let said = '';
  terminal.onData((text) => (said += text));
  terminal.write(`${ask('shell')}\rcd '${clone()}' && npm start\r`);
  let page = await openedPage();
  await vi.waitUntil(() => said.includes('You can close this terminal.'));
  await page.getByText('owner@example.com').first().waitFor();

  const app = { home, serverUrl: `http://127.0.0.1:${env.NUVRA_SERVER_PORT}`, page: async () => page };
  await openRoom(app, 'Long work', [{ label: 'worker', backend: 'claude-code' }]);
  await send(page, 'Look around');
  await openPanelTab(page, 'Terminal');
  await terminalShows(page, /[$#]/);
  await typeLine(page, ask('terminal'));
  const own = await answer('shell');
  expect(own).toContain('/project/');
  expect([await answer('agent'), await answer('terminal')]).toEqual([own, own]);

  await page.close();
  // Not in its types: as when its window is closed.
  (terminal as unknown as { destroy(): void }).destroy();
  expect(await start().ended).toBe(0);
  page = await shownPage();
  const question = page.locator('nuvra-dialog');
  // A page that is still opening closes its menus.
  await page.getByText('I look around.').first().waitFor();
  await chooseQuit(page);
  await question.waitFor({ state: 'attached' });
  await page.keyboard.press('Escape');
  await question.waitFor({ state: 'detached' });
  // To close the last window is to quit now.
  await page.evaluate('ploveDesktop.settings.update({ runInBackground: false })');
  await page.close();
  page = await shownPage();
  await page.locator('nuvra-dialog').waitFor({ state: 'attached' });
  await page.keyboard.press('Escape');
  await page.locator('nuvra-dialog').waitFor({ state: 'detached' });
  finish();
  await page.getByText('Nobody stopped me.').first().waitFor();
  await chooseQuit(page);
  await vi.waitUntil(() => running().length === 0);
  await inside?.close();
  model.stop();
});

it.skipIf(!hasOpener)('goes to the team’s server from then on, and back to its own when told', async () => {
  const settings = { NUVRA_SERVER_DATA: place('team'), NUVRA_SERVER_PORT: String(await freePort()) };
  const server = start(process.execPath, ['dist/node/server.js'], settings);
  const url = await vi.waitUntil(() => server.lines.join('\n').match(/listening on (\S+)/)?.[1]);
  const named = `You sign in to ${new URL(url).host}.`;
  const joining = start(process.execPath, ['scripts/start.mjs', `--server-url=${url}`]);
  let page = await openedPage();
  await page.getByText(named).waitFor();
  joining.child.kill('SIGINT');
  await joining.ended;

  const nextDay = start();
  page = await openedPage();
  await page.getByText(named).waitFor();
  await page.getByRole('button', { name: 'Use this computer’s own server' }).click();
  await nextDay.ended;
  page = await openedPage();
  await page.getByText(named).waitFor({ state: 'detached' });
  await page.getByText('owner@example.com').first().waitFor();
});
