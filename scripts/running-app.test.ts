/*
 * Holds the plain script `running-app.mjs` against the app's own modules for the data folder and
 * the lock, so that both arrive at the same socket. A small server plays earlier versions of the
 * app, and the last cases try the ways of naming a server.
 */
import { once } from 'node:events';
import { mkdirSync, mkdtempSync } from 'node:fs';
import { createServer } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { userDataFolder } from '../src/main/worker/config-dir';
import { lockInstance } from '../src/platform/instance-lock';
import { removeFolder } from '../test/remove-folder';
// @ts-expect-error a plain script without types
import { isAppRunning, letRunningAppEnd, readNamedServer } from './running-app.mjs';

let home: string;
// Keeps the tests away from an app that really runs here. NUVRA_USER_DATA would win over
// XDG_CONFIG_HOME, so it is stubbed too.
beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), 'nuvra-running-'));
  vi.stubEnv('XDG_CONFIG_HOME', home);
  vi.stubEnv('NUVRA_USER_DATA', '');
});
afterEach(() => {
  vi.unstubAllEnvs();
  removeFolder(home);
});

// A hundred more characters take the address beyond 100 bytes, so the socket moves to the system's
// temporary folder, which TMPDIR places in `home`.
test.each(['', 'x'.repeat(100)])(
  'a running app is found, also where its folder has a long name (“%s”)',
  async (name) => {
    vi.stubEnv('XDG_CONFIG_HOME', join(home, name));
    vi.stubEnv('TMPDIR', home);
    expect(await isAppRunning()).toBe(false);
    const lock = await lockInstance(userDataFolder(process.env), [], () => {});
    expect(await isAppRunning()).toBe(true);
    lock!.release();
    expect(await isAppRunning()).toBe(false);
  },
);

// The first app says "taken" and later "restart", so the answer ends in "restart" and the start
// may go on. The second closes after "taken" alone, which means no. The third closes at once,
// before the 500 ms are over, so `onTaken` must never be called.
test.each([
  ['restarts', 'restart', true],
  ['stays', '', false],
  ['is too old to be asked', null, false],
])('an app from before, which %s', async (_what, answer, mayGoOn) => {
  const folder = userDataFolder(process.env);
  mkdirSync(folder, { recursive: true });
  let end = () => {};
  const app = createServer((socket) => {
    // Set anew for each connection, so that `onTaken` ends the one that is open.
    end = () => socket.end(answer ?? '');
    socket.once('data', () => (answer === null ? socket.end('taken') : socket.write('taken')));
  }).listen(join(folder, 'instance.sock'));
  await once(app, 'listening');
  const onTaken = vi.fn(() => end());
  expect(await letRunningAppEnd({ onTaken })).toBe(mayGoOn);
  expect(onTaken).toHaveBeenCalledTimes(answer === null ? 0 : 1);
  app.close();
});

const TEAM = 'https://nuvra.example.com';
// With a blank, npm keeps only "true" and passes the address on as an argument; with "=" it keeps
// the address itself. In both cases the variable must be gone afterwards.
test.each([
  ['node scripts/start.mjs --server-url=…', [`--server-url=${TEAM}`], undefined, [`--server-url=${TEAM}`]],
  [
    'node scripts/start.mjs --server-url …',
    ['--browser=/b', '--server-url', TEAM, '--web-url='],
    undefined,
    ['--browser=/b', `--server-url=${TEAM}`, '--web-url='],
  ],
  ['npm start --server-url=…', [], TEAM, [`--server-url=${TEAM}`]],
  ['npm start --server-url …', [TEAM], 'true', [`--server-url=${TEAM}`]],
  ['a link in pieces', ['nuvra://x', '--server-url', TEAM], undefined, ['nuvra://x', '--server-url', TEAM]],
])('%s', (_, given, keptByNpm, read) => {
  const args = ['node', 'start.mjs', ...given];
  const env = { npm_config_server_url: keptByNpm };
  readNamedServer(args, env);
  expect([args.slice(2), env]).toEqual([read, {}]);
});
