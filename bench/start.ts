import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { chromium } from 'playwright-core';
import { createPerson } from '../src/server/accounts/people';
import { issueToken } from '../src/server/accounts/tokens';
import { openDatabase } from '../src/server/core/database';

const ROUNDS = 7;

/** By then the app has long drawn itself; looking into its page earlier would hold it up. */
const DRAWN_MS = 2000;

/** When the page first showed something to read, on the clock of the computer. */
const FIRST_WORDS = `new Promise((done) => {
  new PerformanceObserver((list) => {
    const words = list.getEntries().find((entry) => entry.element?.textContent.trim());
    if (words) done(performance.timeOrigin + words.startTime);
  }).observe({ type: 'largest-contentful-paint', buffered: true });
})`;

const EMPTY_PAGE = "<p>Words<script>requestAnimationFrame(() => setTimeout(() => fetch('/drawn')))</script>";

const median = (values: number[]) => values.sort((a, b) => a - b)[Math.floor(values.length / 2)]!;

async function end(program: ChildProcess): Promise<void> {
  const ended = once(program, 'exit');
  process.kill(-program.pid!, 'SIGTERM');
  await ended;
}

/** The start of the built app for somebody who is signed in, beside the least that any window of a browser takes. */
export async function run(): Promise<{ name: string; value: string }[]> {
  const home = mkdtempSync(join(tmpdir(), 'nuvra-bench-start-'));
  const userData = join(home, 'app');
  const portFile = join(userData, 'browser/DevToolsActivePort');
  const env = {
    ...process.env,
    ...{ PLOVE_SERVER_URL: '', DISPLAY: '', WAYLAND_DISPLAY: '', DBUS_SESSION_BUS_ADDRESS: '' },
    ...{ HOME: home, SHELL: '/bin/sh', NUVRA_USER_DATA: userData, NUVRA_SERVER_DATA: join(home, 'server') },
    NUVRA_BROWSER_ARGS: '--remote-debugging-port=0',
  };
  const begin = (program: string, args: string[]) => spawn(program, args, { env, stdio: 'ignore', detached: true });

  let drawn = (_at: number) => {};
  const site = createServer(({ url }, response) => {
    if (url === '/drawn') drawn(Date.now());
    response.setHeader('Content-Type', 'text/html').end(EMPTY_PAGE);
  });
  await once(site.listen(0, '127.0.0.1'), 'listening');

  async function startApp(): Promise<number> {
    rmSync(portFile, { force: true });
    const started = Date.now();
    const npm = begin('npm', ['start']);
    while (!existsSync(portFile)) await sleep(50);
    await sleep(DRAWN_MS);
    const [port] = readFileSync(portFile, 'utf8').split('\n');
    const browser = await chromium.connectOverCDP(`http://127.0.0.1:${port}`);
    const at = (await browser.contexts()[0]!.pages()[0]!.evaluate(FIRST_WORDS)) as number;
    await browser.close();
    await end(npm);
    return at - started;
  }

  async function openEmptyWindow(): Promise<number> {
    const started = Date.now();
    const shown = new Promise<number>((done) => {
      drawn = done;
    });
    const browser = begin(process.env.NUVRA_BROWSER!, [
      `--user-data-dir=${join(home, 'empty')}`,
      ...['--no-first-run', '--no-sandbox', '--password-store=basic', '--enable-unsafe-swiftshader'],
      ...(process.platform === 'linux' ? ['--ozone-platform=headless'] : []),
      `--app=http://127.0.0.1:${(site.address() as AddressInfo).port}`,
    ]);
    const at = await shown;
    await end(browser);
    return at - started;
  }

  try {
    // The first start of each makes its files.
    await startApp();
    await openEmptyWindow();
    const db = openDatabase(join(home, 'server/server.db'));
    const user = createPerson(db, { email: 'owner@example.com', name: 'Owner', password: 'none' })!;
    const token = issueToken(db, user.id);
    db.close();
    const serverUrl = `http://127.0.0.1:${readFileSync(join(home, 'server/port'), 'utf8')}`;
    writeFileSync(join(userData, 'auth.json'), JSON.stringify({ token, user, serverUrl }));

    const times = { app: [] as number[], empty: [] as number[] };
    for (let round = 0; round < ROUNDS; round++) {
      times.app.push(await startApp());
      times.empty.push(await openEmptyWindow());
    }
    return [
      { name: 'from `npm start` to the first usable frame', value: `${median(times.app).toFixed(0)} ms` },
      { name: 'an empty browser window', value: `${median(times.empty).toFixed(0)} ms` },
    ];
  } finally {
    site.close();
    rmSync(home, { recursive: true, force: true, maxRetries: 5 });
  }
}
