/** Started from the menu entry, the app has no terminal on which to say why it can't start. */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdirSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { type AddressInfo, createServer } from 'node:net';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { expect, it, onTestFinished, vi } from 'vitest';
import { connectToBrowser, debugPortOf } from '../test/browser';
import { freePort } from '../test/free-port';
import { removeFolder } from '../test/remove-folder';

/** Starts the app with its own server, and gives its window's page. */
async function start(port: number, prepareData: (folder: string) => void = () => {}) {
  // HOME, the XDG folders and both data folders point into this one folder. The server's part is
  // made first, so that `prepareData` can put a file there before the app starts.
  const home = mkdtempSync(join(tmpdir(), 'nuvra-failure-'));
  mkdirSync(join(home, 'server'));
  prepareData(join(home, 'server'));
  const app = spawn(process.execPath, [resolve(import.meta.dirname, '../scripts/launch.mjs')], {
    stdio: 'ignore',
    env: {
      ...process.env,
      ...{ HOME: home, SHELL: '/bin/sh', XDG_CONFIG_HOME: join(home, 'config'), XDG_DATA_HOME: join(home, 'data') },
      ...{ PLOVE_SERVER_URL: '', DBUS_SESSION_BUS_ADDRESS: '', WAYLAND_DISPLAY: '' },
      ...{ NUVRA_USER_DATA: join(home, 'app'), NUVRA_SERVER_DATA: join(home, 'server'), NUVRA_SERVER_PORT: `${port}` },
      // The app takes it that somebody looks, while the browser draws on no screen.
      DISPLAY: 'none',
      NUVRA_BROWSER_ARGS: '--remote-debugging-port=0 --ozone-platform=headless --ozone-override-screen-size=1600,1000',
    },
  });
  // Listening begins right after the spawn, so an exit that comes while the browser is still being
  // reached isn't missed. The event gives code and signal, of which only the code is kept: null if
  // a signal ended the app.
  const exitCode = once(app, 'exit').then(([code]) => code);
  // The folder goes only after the app has exited, so that the app can't write into it during the
  // removal. If the app has already ended, the wait is over at once.
  onTestFinished(async () => {
    app.kill();
    await exitCode;
    removeFolder(home);
  });
  // With `--remote-debugging-port=0` the browser picks a free port itself, so the port has to be
  // polled for in the app's data folder.
  const [context] = (await connectToBrowser(await vi.waitUntil(() => debugPortOf(join(home, 'app'))))).contexts();
  return { page: context!.pages()[0] ?? (await context!.waitForEvent('page')), exitCode };
}

it('says in its window that the port is taken, sends nothing there, and ends with the window', async () => {
  let visitors = 0;
  const squatter = createServer(() => visitors++).listen(0, '127.0.0.1');
  onTestFinished(() => void squatter.close());
  await once(squatter, 'listening');
  const { port } = squatter.address() as AddressInfo;
  const { page, exitCode } = await start(port);
  await page.getByText(`Port ${port} is taken by another program.`).waitFor();
  await page.close();
  expect(await exitCode).toBe(1);
  // Counted after the exit, so that a late connection would show too: even a bare probe of the
  // port would raise the count above 0.
  expect(visitors).toBe(0);
});

it('says so too when the server fails after it has taken its port', async () => {
  const spoil = (folder: string) => writeFileSync(join(folder, 'server.db'), 'Not a database');
  const { page, exitCode } = await start(await freePort(), spoil);
  await page.locator('nuvra-dialog').waitFor({ state: 'attached' });
  // The window closes under the key.
  await page.keyboard.press('Escape').catch(() => {});
  expect(await exitCode).toBe(1);
});

it('says in a window of the system’s own that the browser can’t start', async () => {
  const home = mkdtempSync(join(tmpdir(), 'nuvra-failure-'));
  onTestFinished(() => removeFolder(home));
  // Found first because `home` leads the PATH, this `zenity` writes its arguments to `shown`
  // instead of opening a window. It needs mode 0o755 to be run as a program.
  writeFileSync(join(home, 'zenity'), `#!/bin/sh\necho "$*" > '${home}/shown'\n`, { mode: 0o755 });
  writeFileSync(join(home, 'browser'), '#!/bin/sh\necho "No screen" >&2; exit 1\n', { mode: 0o755 });
  const app = spawn(process.execPath, [resolve(import.meta.dirname, '../scripts/launch.mjs')], {
    stdio: 'ignore',
    env: {
      ...{ PATH: `${home}:${process.env.PATH}`, HOME: home, SHELL: '/bin/sh', DISPLAY: 'none' },
      ...{ NUVRA_BROWSER: join(home, 'browser'), NUVRA_SERVER_PORT: String(await freePort()) },
    },
  });
  expect(await once(app, 'exit')).toEqual([1, null]);
  // Reading throws as long as the file doesn't exist, so reading and matching are retried
  // together. The `s` flag lets `.*` cross line breaks on the way to the browser's own error text.
  await vi.waitFor(() =>
    expect(readFileSync(join(home, 'shown'), 'utf8')).toMatch(/Install Google Chrome.*No screen/s),
  );
});
