import { execFileSync } from 'node:child_process';
import { mkdirSync } from 'node:fs';
import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import type { Browser, Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import type { DesktopShell, MessageHandlers, RequestHandlers } from '../shell';
import { type Bench, lookInside, setUpShell, windowAt } from '../testing/shell';
import { createShell } from './shell';

let server: Server;
let origin: string;
let bench: Bench;
let shell: DesktopShell;
let browser: Browser;
let page: Page;
let pageAt: (path: string) => Promise<Page>;
let logs: string[] = [];
/** Which window reported which path, in the order of the reports. */
const reports: { window: string; path: string | null }[] = [];

/** Opens a window and waits for its page. */
async function open(path: string) {
  const window = shell.openWindow(windowAt(path));
  await new Promise<void>((done) => window.on('loaded', done));
  return window;
}

async function press(...keys: string[]): Promise<void> {
  for (const key of keys) await page.keyboard.press(key);
}

/** What the page shows to screen readers, which alone can look into the shell's dialogs. */
async function toScreenReaders() {
  const session = await page.context().newCDPSession(page);
  const { nodes } = await session.send('Accessibility.getFullAXTree');
  await session.detach();
  const focused = nodes.findLast(({ properties }) => properties?.some(({ name }) => name === 'focused'));
  const isDisabled = focused?.properties?.some(({ name, value }) => name === 'disabled' && value.value === true);
  return { focused: focused?.name?.value, isDisabled, roles: nodes.map(({ role }) => role?.value) };
}

beforeAll(async () => {
  server = createServer((request, response) => {
    if (request.url?.startsWith('/sign-in'))
      return void response.setHeader('Content-Type', 'text/html').end('<p>Sign in');
    response.writeHead(request.method === 'OPTIONS' ? 204 : 200);
    if (request.method === 'OPTIONS') response.end();
    else response.write('first ');
    request.on('data', () => response.end('second'));
  });
  await new Promise<void>((done) => server.listen(0, '127.0.0.1', done));
  origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  bench = await setUpShell(origin);
  shell = createShell(bench.options);
  await shell.start();
  const requests = {
    'auth:sign-in': () => Promise.reject(new Error('The browser could not be opened.')),
    'worker:logs': () => logs,
  } as unknown as RequestHandlers;
  const messages = {
    'window:active-path': (from, path) => void reports.push({ window: from.id, path }),
  } as MessageHandlers;
  shell.handle(requests, messages);
  await open('/first');
  ({ browser, pageAt } = await lookInside(bench));
  page = await pageAt('/first');
});

afterAll(async () => {
  await browser?.close();
  const exit = vi.spyOn(process, 'exit').mockImplementation(() => undefined as never);
  shell.quit();
  await vi.waitFor(() => expect(exit).toHaveBeenCalled());
  server.close();
  bench.remove();
});

test('a failed request carries the sentence that pages cut out', async () => {
  const failure = await page.evaluate('ploveDesktop.auth.signIn().catch((error) => error.message)');
  expect(failure).toBe("Error invoking remote method 'auth:sign-in': Error: The browser could not be opened.");
  expect(await page.evaluate('ploveDesktop.worker.logs()')).toEqual([]);
});

test('a long answer arrives as it was, wherever it is parted on its way', async () => {
  const smileys = '🙂'.repeat(60_000);
  logs = [`${smileys}"\\\n${smileys}`, 'last'];
  expect(await page.evaluate('ploveDesktop.worker.logs()')).toEqual(logs);
});

test('frames get no bridge, neither ours nor foreign ones', async () => {
  const insideFrame = (sandbox: string) =>
    page.evaluate(`new Promise((done) => {
      addEventListener('message', ({ data }) => done(data), { once: true });
      const frame = document.createElement('iframe');
      frame.src = '/frame.html';
      ${sandbox}
      document.body.append(frame);
    })`);
  expect(await insideFrame('')).toEqual(['http://nuvra.localhost', 'undefined']);
  expect(await insideFrame("frame.sandbox = 'allow-scripts';")).toEqual(['null', 'undefined']);
});

test('pages read the workspace server without its help, piece by piece, and no other server', async () => {
  const read = (address: string) =>
    page.evaluate(`(async () => {
      const headers = { Authorization: 'Bearer token', 'Content-Type': 'application/json' };
      const response = await fetch('${address}', { method: 'PUT', headers, body: '{}' });
      return response.text();
    })().catch(() => 'refused')`);
  expect(await read(`${origin}/api`)).toBe('first second');
  expect(await read(`${origin.replace('127.0.0.1', 'localhost')}/api`)).toBe('refused');
});

test('our pages may use the microphone, the clipboard and notices, keep what they store, and nothing else that takes permission', async () => {
  expect(await page.evaluate('navigator.storage.persist()')).toBe(true);
  const states = await page.evaluate(`Promise.all(
    ['microphone', 'clipboard-read', 'clipboard-write', 'camera', 'geolocation', 'notifications'].map((name) =>
      navigator.permissions.query({ name }).then(({ state }) => state)))`);
  expect(states).toEqual(['granted', 'granted', 'granted', 'denied', 'denied', 'granted']);
});

test('whatever leads out of the application goes to the system and leaves the page as it was', async () => {
  const click = (attributes: string) =>
    page.evaluate(`(() => {
      const link = Object.assign(document.createElement('a'), ${attributes});
      document.body.append(link);
      link.click();
    })()`);
  await click("{ href: 'https://example.com/link' }");
  await click("{ href: 'mailto:owner@example.com', target: '_blank' }");
  expect(await page.evaluate("window.open('https://example.com/window')")).toBeNull();
  await page.evaluate("location.href = 'https://example.com/script'");
  // The next one would call this one off.
  await vi.waitFor(() => expect(bench.opened()).toContain('https://example.com/script'));
  await page.evaluate("location.href = 'http://nuvra.localhost.example.com/'");
  const expected = ['link', 'window', 'script'].map((name) => `https://example.com/${name}`);
  await vi.waitFor(() =>
    expect(bench.opened().sort()).toEqual(
      ['http://nuvra.localhost.example.com/', ...expected, 'mailto:owner@example.com'].sort(),
    ),
  );
  expect(await page.evaluate('location.href + typeof ploveDesktop')).toBe('http://nuvra.localhost/object');
  expect(shell.windows()).toHaveLength(1);
});

test('links in a frame without scripts and origin go to the system as well, and the frame stays', async () => {
  await page.evaluate(`(() => {
    const frame = document.createElement('iframe');
    frame.sandbox = 'allow-popups';
    frame.srcdoc = \`<p>The report</p><a href="https://example.com/framed" target="_blank">web</a>
      <a href="mailto:framed@example.com" target="_blank">mail</a>\`;
    document.body.append(frame);
  })()`);
  const frame = page.frameLocator('iframe[srcdoc]');
  for (const [name, address] of [
    ['web', 'https://example.com/framed'],
    ['mail', 'mailto:framed@example.com'],
  ] as const) {
    await frame.getByText(name).click();
    await vi.waitFor(() => expect(bench.opened()).toContain(address));
  }
  expect(await frame.locator('p').textContent()).toBe('The report');
  expect(shell.windows()).toHaveLength(1);
});

test('a link that no program opens says so', async () => {
  const opener = process.env.NUVRA_OPEN_COMMAND;
  process.env.NUVRA_OPEN_COMMAND = join(bench.folder, 'missing');
  try {
    await page.evaluate("window.open('mailto:owner@example.com')");
    await page.locator('nuvra-dialog').waitFor({ state: 'attached' });
    await page.keyboard.press('Escape');
    await page.locator('nuvra-dialog').waitFor({ state: 'detached' });
  } finally {
    process.env.NUVRA_OPEN_COMMAND = opener;
  }
});

test('find in page follows the text as people see it', async () => {
  const [window] = shell.windows();
  await page.evaluate(`document.querySelector('main').innerHTML = \`
    <p data-find-skip>needle 1/4</p><p hidden>needle</p><p style="visibility: hidden">needle</p>
    <p>One <b>nee</b>dle,</p><p>nee</p><p>dle</p>
    <div id="box" style="height: 100px; overflow: auto"><p style="height: 900px">far up</p>
      <p>a NEEDLE in
        the hay</p></div><p>needle (needle)</p>\``);
  const find = (text: string, forward = true, findNext = false) => window!.find(text, { forward, findNext });
  expect(await find('needle')).toEqual({ active: 1, matches: 4 });
  expect(await find('needle', true, true)).toEqual({ active: 2, matches: 4 });
  expect(await page.evaluate("document.getElementById('box').scrollTop")).toBeGreaterThan(500);
  expect(await find('needle in the hay')).toEqual({ active: 1, matches: 1 });
  expect(await find('needle', false, true)).toEqual({ active: 1, matches: 4 });
  expect(await find('needle', false, true)).toEqual({ active: 4, matches: 4 });
  expect(await find('needle', true, true)).toEqual({ active: 1, matches: 4 });
  expect(await find('(needle)')).toEqual({ active: 1, matches: 1 });
  expect(await find('.*')).toEqual({ active: 0, matches: 0 });
  await find('needle');
  window!.stopFind();
  await vi.waitFor(async () => expect(await page.evaluate('CSS.highlights.size')).toBe(0));
});

test('dialogs are answered by keyboard once they could be read, and no key reaches the page', async () => {
  await page.evaluate("window.keys = []; addEventListener('keydown', ({ key }) => keys.push(key), true)");
  const isOpen = (open: boolean) =>
    vi.waitFor(async () => expect(await page.locator('nuvra-dialog').count()).toBe(open ? 1 : 0));
  const box = { kind: 'info' as const, message: 'Nuvra 2 is available.', buttons: ['Download', 'Notes', 'Later'] };
  for (const [keys, answer] of [
    [['Enter'], 2],
    [['ArrowRight', 'Enter'], 1],
    [['ArrowRight', 'ArrowRight', 'Enter'], 0],
    [['Escape'], 2],
  ] as const) {
    const answered = shell.showMessage(box);
    await isOpen(true);
    await page.keyboard.press('Enter');
    await expect.poll(async () => (await toScreenReaders()).isDisabled).toBe(false);
    for (const key of keys) await page.keyboard.press(key);
    expect(await answered).toBe(answer);
    await isOpen(false);
  }

  const start = join(bench.folder, 'work');
  for (const name of ['alpha', 'beta/inner']) mkdirSync(join(start, name), { recursive: true });
  const picked = shell.pickFolder({ title: 'Select a repository folder', confirm: 'Use Folder' });
  await isOpen(true);
  await page.keyboard.type(start);
  // Each next folder comes from the shell, and the focus goes to one of its rows.
  for (const [keys, row] of [
    [['Enter'], 'alpha'],
    [['b', 'Enter'], 'inner'],
    [['Backspace'], 'beta'],
    [['ArrowRight'], 'inner'],
  ] as const) {
    await press(...keys);
    await expect.poll(async () => (await toScreenReaders()).focused).toBe(row);
  }
  await press('Tab', 'Tab', 'Enter');
  expect(await picked).toBe(join(start, 'beta'));
  expect(await page.evaluate('keys')).toEqual([]);
});

test('a typed path is taken without Enter, but only when it leads to a folder', async () => {
  const picked = shell.pickFolder({ title: 'Select a repository folder', confirm: 'Use Folder' });
  const dialog = page.locator('nuvra-dialog');
  await dialog.waitFor({ state: 'attached' });
  // The dialog opens on the folder of the last one, which has one row: the confirm button is four stops from the path.
  await page.keyboard.type('/no/such/folder');
  await press('Tab', 'Tab', 'Tab', 'Tab', 'Enter');
  await expect.poll(async () => (await toScreenReaders()).roles).toContain('alert');
  await page.keyboard.type(bench.options.pages);
  await press('Tab', 'Tab', 'Tab', 'Tab', 'Enter');
  expect(await picked).toBe(bench.options.pages);
});

test('the right mouse button offers cut, copy and paste where they apply, and never the browser’s menu', async () => {
  await page.evaluate(`document.querySelector('main').innerHTML = '<p>Plain</p><input value="word"><textarea></textarea>';
    addEventListener('contextmenu', (event) => { window.heldBack = event.defaultPrevented; });`);
  const menu = page.locator('nuvra-menu');
  const choose = async (target: string, ...keys: string[]) => {
    await page.click(target, { button: 'right', position: { x: 8, y: 8 } });
    for (const key of [...keys, 'Enter']) await page.keyboard.press(key);
    expect([await page.evaluate('heldBack'), await menu.count()]).toEqual([true, 0]);
  };
  await page.click('p', { button: 'right' });
  expect([await page.evaluate('heldBack'), await menu.count()]).toEqual([true, 0]);

  await page.locator('input').selectText();
  await choose('input', 'ArrowDown');
  await expect.poll(() => page.inputValue('input')).toBe('');
  // Without a selection, Paste is the only entry that can be reached.
  await choose('textarea', 'ArrowDown');
  await vi.waitFor(async () => expect(await page.inputValue('textarea')).toBe('word'));

  await page.locator('p').selectText();
  await choose('p', 'ArrowDown');
  await expect.poll(() => page.evaluate('navigator.clipboard.readText()')).toBe('Plain');

  // What only pages know of a copy is there for the menu as it is for the keys.
  await page.evaluate(`addEventListener('copy', (event) => {
      event.preventDefault();
      event.clipboardData.setData('text/markdown', '**Plain**');
    }, { once: true });
    addEventListener('paste', ({ clipboardData }) => { window.pasted = clipboardData.getData('text/markdown'); });`);
  await choose('p', 'ArrowDown');
  await choose('textarea', 'ArrowDown');
  await expect.poll(() => page.evaluate('window.pasted')).toBe('**Plain**');
});

test('where links reach nobody, a window without the bridge signs in, stays on the server and tells the link', async () => {
  vi.stubEnv('XDG_DATA_HOME', join(bench.options.pages, 'index.html'));
  const links: string[] = [];
  shell.on('open-url', (link) => void links.push(link));
  await shell.openSignIn(`${origin}/sign-in?state=1`);
  vi.unstubAllEnvs();
  const tab = await vi.waitUntil(() =>
    browser
      .contexts()[0]!
      .pages()
      .find((each) => each.url().includes('/sign-in')),
  );
  expect(await tab.evaluate('typeof ploveDesktop')).toBe('undefined');
  expect(shell.windows()).toHaveLength(1);
  for (const event of [
    "MouseEvent('contextmenu', { cancelable: true })",
    "KeyboardEvent('keydown', { key: 'F12', cancelable: true })",
  ]) {
    await expect.poll(() => tab.evaluate(`dispatchEvent(new ${event})`)).toBe(false);
  }

  await tab.evaluate("location.href = 'https://example.com/elsewhere'");
  await vi.waitFor(() => expect(bench.opened()).toContain('https://example.com/elsewhere'));
  await tab.evaluate(`document.cookie = 'session=1; max-age=1000';
    document.body.appendChild(document.createElement('iframe')).src = 'nuvra://auth?code=framed'`);
  await page.evaluate("location.href = 'nuvra://auth?code=other-window'");
  await tab.evaluate("setTimeout(() => { location.href = 'nuvra://auth?code=right'; })");
  await vi.waitFor(() => expect(tab.isClosed()).toBe(true));
  expect(links).toEqual(['nuvra://auth?code=right']);

  expect(await page.context().cookies()).toHaveLength(1);
  await shell.clearCookies();
  expect(await page.context().cookies()).toEqual([]);
});

test('a dialog whose window closes counts as cancelled', async () => {
  const window = await open('/short');
  window.focus();
  await vi.waitFor(() => expect(shell.focusedWindow()).toBe(window));
  const answered = shell.showMessage({ kind: 'warning', message: 'Sure?', buttons: ['Yes', 'No'] });
  const short = await pageAt('/short');
  await short.locator('nuvra-dialog').waitFor({ state: 'attached' });
  window.close();
  expect(await answered).toBe(1);
});

test('a page that would lose something stays to ask, unless the application ends', async () => {
  const window = await open('/held');
  const held = await pageAt('/held');
  // Else the browser that looks on would answer for the shell.
  held.on('dialog', () => {});
  await held.mouse.click(5, 5);
  await held.evaluate(`addEventListener('beforeunload', (event) => {
    event.preventDefault();
    setTimeout(() => { globalThis.isAsking = true; });
  })`);
  await held.close({ runBeforeUnload: true });
  await expect.poll(() => held.evaluate('globalThis.isAsking')).toBe(true);
  expect(window.destroyed).toBe(false);
  const closed = new Promise<void>((done) => window.on('closed', done));
  window.close();
  await closed;
});

test('twenty windows opened in a row all have their bridge before their first script', async () => {
  const paths = Array.from({ length: 20 }, (_, number) => `/window/${number}`);
  const windows = await Promise.all(paths.map(open));
  const expected = windows.map((window, number) => ({ window: window.id, path: paths[number] }));
  await vi.waitFor(() => expect(reports).toEqual(expect.arrayContaining(expected)));
  for (const window of windows) window.close();
  await vi.waitFor(() => expect(shell.windows()).toHaveLength(1));
});

test('a killed browser comes back with the windows where people were', async () => {
  const second = await open('/second');
  await vi.waitFor(() => expect(reports.at(-1)?.path).toBe('/second'));
  await page.evaluate("ploveDesktop.reportActivePath('/room/7', '/dashboard?dm=ann')");
  await vi.waitFor(() => expect(reports.at(-1)?.path).toBe('/room/7'));
  const [first] = shell.windows();
  expect(first!.shown).toBe('/dashboard?dm=ann');
  // As much as after a month in many sessions.
  await page.evaluate(`ploveDesktop.reportTabs({
    hrefs: ['/room/7'], activeIndex: 0, pinned: [false], remembered: { chats: 'chat '.repeat(10_000) },
  })`);
  const processes = execFileSync('ps', ['-eo', 'pid=,args=']).toString().split('\n');
  const ours = processes.filter((line) => line.includes(bench.options.userData));
  // Its helpers carry a type.
  const main = ours.find((line) => line.includes('--remote-debugging-pipe') && !line.includes('--type='));
  reports.length = 0;
  process.kill(Number.parseInt(main!, 10), 'SIGKILL');
  await vi.waitFor(() => expect(reports).toHaveLength(2));
  expect(reports).toEqual(
    expect.arrayContaining([
      { window: first!.id, path: '/room/7' },
      { window: second.id, path: '/second' },
    ]),
  );
  expect(shell.windows()).toEqual([first, second]);
});
