import { mkdirSync, mkdtempSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { oldAnswers, writeOldData } from '../../test/old-data';
import { removeFolder } from '../../test/remove-folder';
import { createStandInHome, type StandInHome } from '../../test/stand-in-home';
import type { ChatMessage } from '../common/chat';
import type { DesktopBootstrap, WorkerStatus } from '../common/desktop';
import type { HostConfig } from './host-config';
import { createRestarts } from './restarts';
import { start } from './start';
import { FakeShell } from './testing/fake-shell';

const OWNER = { token: 't1', user: { id: 'u1', email: 'owner@example.com', name: 'Owner' } };
/** Nothing listens there: the application has to live without its server. */
const SERVER = 'http://127.0.0.1:9';

let home: StandInHome;
let folder: string;
beforeEach(() => {
  home = createStandInHome();
  folder = mkdtempSync(join(tmpdir(), 'nuvra-start-'));
  vi.spyOn(console, 'error').mockImplementation(() => {});
  vi.spyOn(console, 'warn').mockImplementation(() => {});
});
afterEach(() => {
  vi.restoreAllMocks();
  removeFolder(folder);
  home.remove();
});

const write = (name: string, value: unknown) =>
  writeFileSync(join(folder, name), typeof value === 'string' ? value : JSON.stringify(value));

const CONFIG = {
  serverUrl: SERVER,
  webUrl: SERVER,
  version: '1.0.0',
  isDev: false,
  isClone: true,
  updateUrl: '',
  relaunch: [process.execPath, '--version'],
};

async function startApp(shell = new FakeShell(), argv: string[] = [], userData = folder): Promise<FakeShell> {
  const config: HostConfig = { ...CONFIG, appFolder: folder, userData };
  const updateFacility = { check: vi.fn(), download: vi.fn(), installOnExit: vi.fn() };
  await start({ config, shell, updateFacility, argv });
  return shell;
}
const quit = async (shell: FakeShell) => {
  shell.quit();
  await vi.waitFor(() => expect(shell.ended).toBe(true));
};

test('the sign-in, settings, window and offline copy of an early version are all there', async () => {
  writeOldData(folder, SERVER);
  const { tokens, offline } = oldAnswers(folder, SERVER);
  const shell = await startApp(new FakeShell(), [], join(folder, 'app'));
  const [page] = shell.opened;
  expect(page!.normalBounds).toEqual({ x: 10, y: 10, width: 1360, height: 880 });
  expect(await shell.request(page!, 'app:bootstrap')).toMatchObject({
    auth: { token: tokens.owner, user: { name: 'Owner' } },
    settings: { notifyRuns: false, runInBackground: false, notifyReviews: true },
  });
  for (const [scope, rooms] of Object.entries(offline.rooms)) {
    expect(await shell.request(page!, 'offline:list-rooms', scope)).toEqual(rooms);
  }
  for (const [roomId, chat] of Object.entries(offline.chats)) {
    expect(await shell.request(page!, 'offline:get-chat', roomId)).toEqual(chat);
  }
  await quit(shell);
});

test('the application starts with every one of its files broken', async () => {
  for (const name of ['settings.json', 'auth.json', 'window.json', 'windows.json']) write(name, '{"broken');
  write('offline.db', 'this is no database, it is only called one'.repeat(100));
  const shell = await startApp();
  const [page] = shell.opened;
  expect(shell.opened).toHaveLength(1);
  expect(await shell.request(page!, 'app:bootstrap')).toEqual({
    auth: null,
    settings: expect.objectContaining({ runInBackground: true }),
    worker: { state: 'off', activeRuns: [] },
    sessions: [],
    connection: 'online',
    unsent: [],
    isServerStarting: false,
    serverFailure: '',
  });
  await quit(shell);
});

test('what was being written comes back to the window that lost its page, also when the application was killed', async () => {
  const asked = async (shell: FakeShell, window = shell.opened[0]!) =>
    ((await shell.request(window, 'app:bootstrap')) as DesktopBootstrap).unsent;
  const first = await startApp();
  const [page] = first.opened;
  const other = first.openWindow(page!.options);
  first.send(page!, 'unsent:keep', 'u1:doc', '{"half":1}');
  first.send(page!, 'unsent:keep', 'u1:doc', '{"whole":1}');
  first.send(page!, 'unsent:keep', 'odd', { no: 'text' } as never);
  expect([await asked(first), await asked(first, other)]).toEqual([[['u1:doc', '{"whole":1}']], []]);
  // Nothing is told to it any more.
  await vi.waitFor(() => expect(readFileSync(join(folder, 'unsent.json'), 'utf8')).toContain('whole'));
  expect(statSync(join(folder, 'unsent.json')).mode & 0o777).toBe(0o600);

  const second = await startApp();
  expect(await asked(second)).toEqual([['u1:doc', '{"whole":1}']]);
  expect(await asked(second, second.openWindow(page!.options))).toEqual([]);
  await Promise.all([first, second].map(quit));
});

test('a second start is told to the running one: its link is handled and the window comes to the front', async () => {
  const shell = await startApp();
  const [page] = shell.opened;
  await shell.request(page!, 'app:bootstrap');
  page!.focused = false;
  page!.minimized = true;
  void shell.emit('second-instance', ['node', 'host.js', 'nuvra://auth?code=c&state=s']);
  expect(page).toMatchObject({ focused: true, minimized: false });
  expect(page!.pushed('auth:error')).toHaveLength(1);
  page!.close();
  void shell.emit('second-instance', ['node', 'host.js']);
  expect(shell.windows()).toHaveLength(1);
  await quit(shell);
});

test('a second start that has made a newer version is offered, and one with a link leads there', async () => {
  mkdirSync(join(folder, 'dist/newest'), { recursive: true });
  const shell = await startApp(Object.assign(new FakeShell(), { answerToBox: 1 }));
  await shell.request(shell.opened[0]!, 'app:bootstrap');
  await shell.emit('second-instance', ['node', 'start.mjs', 'nuvra://auth?code=c&state=s']);
  expect([shell.opened[0]!.pushed('auth:error').length, shell.boxes]).toEqual([1, []]);
  await shell.emit('second-instance', ['node', 'start.mjs']);
  await expect.poll(() => shell.boxes.length).toBe(1);
  expect(shell.boxes).toMatchObject([{ message: 'There is a new version of Nuvra.', buttons: ['Restart', 'Later'] }]);
  expect(shell.ended).toBe(false);
  shell.answerToBox = 0;
  await shell.emit('second-instance', ['node', 'start.mjs']);
  await expect.poll(() => shell.ended).toBe(true);
});

test('a new version can wait until agents are done, and another answer takes the place of that', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  mkdirSync(join(folder, 'dist/newest'), { recursive: true });
  const shell = new FakeShell();
  const atWork = { state: 'connected' as const, activeRuns: [{ roomId: 'r1', agentId: 'a1' }] };
  let status: WorkerStatus = atWork;
  let runsPrograms = false;
  const asked: string[] = [];
  const { secondStart, intoUpdate, stoppedBy } = createRestarts({
    config: { ...CONFIG, appFolder: folder, userData: folder },
    shell,
    windows: {
      focusPrimary() {},
      lostByEnding: () => '',
      async afterAsking(_action, _ending, act, more) {
        if (more) asked.push(more);
        else await act();
      },
    },
    localWorker: { getWorkerStatus: () => status, runsPrograms: async () => runsPrograms },
    hub: { getSessionSummaries: () => [] },
  });
  await secondStart([]);
  expect(shell.boxes.at(-1)!.buttons).toEqual(['When agents are done', 'Restart now', 'Later']);
  await vi.advanceTimersByTimeAsync(3600_000);
  shell.answerToBox = 2;
  await secondStart([]);
  status = { ...atWork, activeRuns: [] };
  await vi.advanceTimersByTimeAsync(60_000);
  expect(shell.ended).toBe(false);

  const install = vi.fn();
  await intoUpdate(install);
  expect(install).toHaveBeenCalledOnce();
  status = atWork;
  await intoUpdate(install);
  expect(install).toHaveBeenCalledOnce();

  // A dev server or an editor in a terminal would end as well.
  runsPrograms = true;
  const busy = 'Agents are at work on this computer. Programs are running in a terminal.';
  expect(await stoppedBy('Quitting')).toBe(`${busy} Quitting stops them.`);
  expect(await stoppedBy('Pausing')).toBe(`${busy} Pausing stops them.`);
  shell.answerToBox = 0;
  await secondStart([]);
  expect(shell.boxes.at(-1)!.detail).toContain(`${busy} A restart stops them.`);
  status = { ...atWork, activeRuns: [] };
  await vi.advanceTimersByTimeAsync(60_000);
  await intoUpdate(install);
  const onlyPrograms = 'Programs are running in a terminal. A restart stops them.';
  expect([asked, install.mock.calls.length, shell.ended]).toEqual([[onlyPrograms, onlyPrograms], 1, false]);

  runsPrograms = false;
  await secondStart([]);
  expect(shell.ended).toBe(true);
});

test('a start that names another server is asked about, one that names this one is not', async () => {
  const shell = await startApp(Object.assign(new FakeShell(), { answerToBox: 1 }));
  const start = (serverUrl: string) =>
    shell.emit('second-instance', ['node', 'start.mjs', `--server-url=${serverUrl}`]);
  await start(`${SERVER}/`);
  await start('team.example.com');
  expect(shell.boxes).toEqual([]);
  await start('https://team.example.com');
  await expect.poll(() => shell.boxes.length).toBe(1);
  expect(shell.boxes).toMatchObject([{ message: 'Use team.example.com?', buttons: ['Restart', 'Stay'] }]);
  expect(shell.ended).toBe(false);
  await quit(shell);
});

test.each([
  ['a tray', { hasTray: true, hasNotices: true }, true, 0],
  ['notices only', { hasTray: false, hasNotices: true }, true, 1],
  ['neither tray nor notices', { hasTray: false, hasNotices: false }, true, 0],
  ['running in the background switched off', { hasTray: false, hasNotices: true }, false, 0],
])('closing the last window, and again, with %s', async (_, system, runInBackground, notices) => {
  write('settings.json', { runInBackground });
  const shell = await startApp(Object.assign(new FakeShell(), system));
  const closeWindow = async () => {
    shell.windows()[0]!.close();
    // The stand-in answers at once.
    await new Promise(setImmediate);
  };
  await closeWindow();
  await expect.poll(() => shell.ended).toBe(!runInBackground);
  if (runInBackground) {
    await shell.emit('second-instance', []);
    await closeWindow();
    await quit(shell);
  }
  expect(shell.notices).toHaveLength(notices);
});

test('what pages still write while they close at quit is in the cache at the next start', async () => {
  write('auth.json', { ...OWNER, serverUrl: SERVER });
  write('settings.json', { localAgentsEnabled: false });
  const message: ChatMessage = { id: 'm1', roomId: 'r1', ts: 1, role: 'user', content: 'Typed just before the end' };
  const first = await startApp();
  const tabs = { hrefs: ['/room/r1'], activeIndex: 0, pinned: [false] };
  await first.request(first.opened[0]!, 'window:open', '/room/r1');
  first.send(first.opened[1]!, 'window:tabs', tabs);
  first.beforeClose = (window) => {
    if (window === first.opened[1]) void first.request(window, 'offline:upsert-messages', 'r1', [message], {});
  };
  await quit(first);

  const second = await startApp();
  expect(second.opened.map((window) => window.options.launch.initialTabs)).toEqual([null, tabs]);
  expect(await second.request(second.opened[0]!, 'offline:get-chat', 'r1')).toMatchObject({ messages: [message] });
  await second.request(second.opened[0]!, 'auth:sign-out');
  expect(second.hasCookies).toBe(false);
  expect(await second.request(second.opened[0]!, 'offline:get-chat', 'r1')).toBeNull();
  await quit(second);
});

test('requests of pages are read with care', async () => {
  const shell = await startApp();
  const page = shell.opened[0]!;
  for (const url of ['file:///etc/passwd', 'notes', 'javascript:alert(1)', undefined]) {
    await shell.request(page, 'shell:open-external', url);
  }
  await shell.request(page, 'shell:open-external', 'MAILTO:owner@example.com');
  expect(shell.external).toEqual(['mailto:owner@example.com']);

  for (const path of ['//evil.example', 7, undefined, '/issues']) await shell.request(page, 'window:open', path);
  expect(shell.opened.slice(1).map((window) => window.options.launch)).toMatchObject([
    ...[null, null, null, '/issues'].map((initialPath) => ({ initialPath, isPrimary: false })),
  ]);

  shell.send(page, 'find:start', { text: 'word', findNext: true });
  shell.send(page, 'find:start', { text: '' });
  shell.send(page, 'find:start');
  expect(page.searches).toEqual(['word', '', '']);
  await vi.waitFor(() => expect(page.pushed('find:result')).toEqual([{ active: 1, matches: 4 }]));

  const settings = await shell.request(page, 'settings:update', { runInBackground: false, other: 1 });
  expect(page.pushed('settings:changed')).toEqual([settings]);
  expect(shell.tray).toBeNull();
  mkdirSync(join(folder, `settings.json.${process.pid}`, 'in-the-way'), { recursive: true });
  await expect(shell.request(page, 'settings:update', { runInBackground: true })).rejects.toThrow();
  expect(page.pushed('settings:changed')).toHaveLength(1);
  expect(JSON.parse(readFileSync(join(folder, 'settings.json'), 'utf8')).runInBackground).toBe(false);
  await quit(shell);
});

test('pausing the local agents in the tray reaches the worker, every window and the menu itself', async () => {
  write('auth.json', { ...OWNER, serverUrl: SERVER });
  const shell = await startApp();
  const page = shell.opened[0]!;
  const workerState = async () => (await shell.request(page, 'worker:status')).state;
  await vi.waitFor(() => expect(shell.trayItem('Pause')).toBeDefined());
  expect(await workerState()).not.toBe('off');
  shell.trayItem('Pause')?.onSelect?.();
  // Nothing runs that it would end, so nobody is asked.
  await expect.poll(workerState).toBe('off');
  expect(shell.boxes).toEqual([]);
  expect(page.pushed('settings:changed')).toMatchObject([{ localAgentsEnabled: false }]);
  shell.trayItem('Resume')?.onSelect?.();
  await expect.poll(workerState).not.toBe('off');
  expect(shell.trayItem('Pause')).toBeDefined();
  await quit(shell);
});

test('the entries of the user menu are carried out once each', async () => {
  const shell = await startApp();
  const page = shell.opened[0]!;
  shell.send(page, 'menu:select', 'new-window');
  expect(shell.opened).toHaveLength(2);
  shell.send(page, 'menu:select', 'reload-window');
  expect([page.reloads, shell.opened[1]!.reloads]).toEqual([1, 0]);
  shell.send(page, 'menu:select', 'agent-cli-setup');
  expect(shell.external).toHaveLength(1);
  shell.send(page, 'menu:select', 'check-for-updates');
  expect(shell.boxes).toMatchObject([{ message: "Updates aren't enabled for this build.", detail: 'Nuvra 1.0.0' }]);
  shell.send(page, 'menu:select', 'constructor');
  shell.send(page, 'menu:select', 'quit');
  await vi.waitFor(() => expect(shell.ended).toBe(true));
});

test('where a window would lose something, its person is asked before they quit', async () => {
  const shell = await startApp();
  const page = shell.opened[0]!;
  const lost = 'A file is still on its way.';
  shell.send(page, 'window:at-stake', lost);
  shell.answerToBox = 1;
  shell.send(page, 'menu:select', 'reload-window');
  shell.send(page, 'menu:select', 'quit');
  shell.trayItem('Quit')!.onSelect!();
  await expect.poll(() => shell.boxes.length).toBe(3);
  expect(shell.boxes.map(({ message, detail }) => [message, detail])).toEqual([
    ['Reload now?', lost],
    ['Quit now?', lost],
    ['Quit now?', lost],
  ]);
  await new Promise(setImmediate);
  expect([page.reloads, shell.ended]).toEqual([0, false]);

  shell.answerToBox = 0;
  shell.trayItem('Quit')!.onSelect!();
  await vi.waitFor(() => expect(shell.ended).toBe(true));
});
