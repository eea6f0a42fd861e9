import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdirSync, mkdtempSync } from 'node:fs';
import { createServer } from 'node:net';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { createInterface } from 'node:readline';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { userDataFolder } from '../src/main/worker/config-dir';
import { removeFolder } from '../test/remove-folder';
// @ts-expect-error a plain script without types
import { letRunningAppEnd, readNamedServer } from './running-app.mjs';

let home: string;
beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), 'nuvra-running-'));
  vi.stubEnv('XDG_CONFIG_HOME', home);
  vi.stubEnv('NUVRA_USER_DATA', '');
});
afterEach(() => removeFolder(home));

/** A running app whose person answers a start that has a new version. */
async function runApp(folder: string, restart: boolean) {
  const program = `
    import { lockInstance } from ${JSON.stringify(resolve(import.meta.dirname, '../src/platform/instance-lock.ts'))};
    const lock = await lockInstance(${JSON.stringify(folder)}, [], (argv, answer) => {
      console.log('answered', answer(${restart}));
      lock.stopListening();
    });
    console.log('running');
    setInterval(() => {}, 1000);`;
  const app = spawn(process.execPath, ['--import', 'tsx', '--input-type=module', '-e', program], {
    stdio: ['ignore', 'pipe', 'inherit'],
  });
  const lines = createInterface({ input: app.stdout })[Symbol.asyncIterator]();
  const nextLine = async () => (await lines.next()).value;
  expect(await nextLine()).toBe('running');
  return { app, nextLine };
}

test('where nothing runs the new version is made ready at once', async () => {
  const onTaken = vi.fn();
  expect(await letRunningAppEnd({ onTaken })).toBe(true);
  expect(onTaken).not.toHaveBeenCalled();
});

test.each(['', 'x'.repeat(100)])('a running app keeps its files until it has ended (folder “%s”)', async (name) => {
  vi.stubEnv('XDG_CONFIG_HOME', join(home, name));
  const { app, nextLine } = await runApp(userDataFolder(process.env), true);
  let ended = false;
  const isFree = letRunningAppEnd({ onTaken: () => {} }).then((free: boolean) => {
    expect(ended).toBe(true);
    return free;
  });
  expect(await nextLine()).toBe('answered true');
  ended = true;
  app.kill('SIGKILL');
  expect(await isFree).toBe(true);
});

test('an app whose person says “Later” stays as it is', async () => {
  const { app } = await runApp(userDataFolder(process.env), false);
  expect(await letRunningAppEnd({ onTaken: () => {} })).toBe(false);
  app.kill('SIGKILL');
});

test('one of an early version offers nothing, and nobody says so', async () => {
  const folder = userDataFolder(process.env);
  mkdirSync(folder, { recursive: true });
  const early = createServer((socket) => socket.once('data', () => socket.end('taken')));
  await once(early.listen(join(folder, 'instance.sock')), 'listening');
  const onTaken = vi.fn();
  expect(await letRunningAppEnd({ onTaken })).toBe(false);
  expect(onTaken).not.toHaveBeenCalled();
  early.close();
});

const TEAM = 'https://nuvra.example.com';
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
