import { spawn } from 'node:child_process';
import { cpSync, existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';

/** Both programs write what happens to them into one log. */
const LOG = `
import { appendFileSync } from 'node:fs';
const log = (line) => appendFileSync('log', line + '\\n');
`;
const HOST = `${LOG}
log('app ' + (process.env.PLOVE_SERVER_URL ?? 'without an address'));
process.on('message', (url) => log('told ' + url));
process.on('SIGTERM', () => setTimeout(() => { log('app ends'); process.exit(7); }, 50));
`;
const SERVER = `${LOG}
log('server ' + process.pid);
console.log('Nuvra server listening on http://127.0.0.1:1');
const stop = () => { log('server ends'); clearInterval(life); };
const life = setInterval(() => {}, 1000);
process.once('SIGTERM', stop);
process.on('disconnect', () => {});
`;

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'nuvra-launch-'));
  mkdirSync(join(folder, 'dist/node'), { recursive: true });
  cpSync(resolve(import.meta.dirname, 'launch.mjs'), join(folder, 'scripts/launch.mjs'));
  writeFileSync(join(folder, 'package.json'), '{"type":"module"}');
});
afterEach(() => rmSync(folder, { recursive: true, force: true }));

const log = () => (existsSync(join(folder, 'log')) ? readFileSync(join(folder, 'log'), 'utf8').trim().split('\n') : []);

function launch(host: string, server: string) {
  writeFileSync(join(folder, 'dist/node/host.js'), host);
  writeFileSync(join(folder, 'dist/node/server.js'), server);
  const { PLOVE_SERVER_URL, ...env } = process.env;
  const launcher = spawn(process.execPath, ['scripts/launch.mjs'], { cwd: folder, env });
  let errors = '';
  launcher.stderr.on('data', (chunk) => (errors += chunk));
  const ended = new Promise<number | null>((done) => launcher.on('close', done));
  return { launcher, ended, errors: () => errors };
}

test('the app hears where its server answers, also of one that took the place of another, and ends before it', async () => {
  const { launcher, ended } = launch(HOST, SERVER);
  const servers = () => log().filter((line) => /^server \d/.test(line));
  await vi.waitFor(() => expect(log()).toContain('told http://127.0.0.1:1'), 10_000);
  // What the app starts after itself inherits its environment, and needs a server of its own.
  expect(log()).toContain('app without an address');
  process.kill(Number(servers()[0]!.slice(7)), 'SIGKILL');
  await vi.waitFor(() => expect(log().filter((line) => line.startsWith('told'))).toHaveLength(2), 10_000);
  launcher.kill('SIGTERM');
  // A server whose channel stays open would never end.
  expect(await ended).toBe(7);
  expect(log().slice(-2)).toEqual(['app ends', 'server ends']);
});

test.each([
  ['a server that can not start ends the app too', HOST, 'process.exitCode = 1;', 1, 'ended before it was ready'],
  ['a second start leaves as soon as the running app took over', 'process.exit();', SERVER, 0, ''],
])('%s', async (_, host, server, code, sentence) => {
  const { ended, errors } = launch(host, server);
  expect(await ended).toBe(code);
  expect(errors()).toContain(sentence);
});
