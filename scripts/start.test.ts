import { type SpawnSyncReturns, spawnSync } from 'node:child_process';
import { once } from 'node:events';
import { cpSync, existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { type AddressInfo, createServer } from 'node:net';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { removeFolder } from '../test/remove-folder';

/** What this Node tells of itself can be changed before the start reads it. */
const PRETEND = `
const told = JSON.parse(process.env.PRETEND);
Object.defineProperty(process, 'versions', { value: { ...process.versions, ...told } });
if (told.node) Object.defineProperty(process, 'version', { value: 'v' + told.node });
`;

let clone: string;
beforeEach(() => {
  clone = mkdtempSync(join(tmpdir(), 'nuvra-start-'));
  for (const folder of ['scripts', 'bin', 'home', 'node_modules']) mkdirSync(join(clone, folder));
  for (const name of readdirSync(import.meta.dirname).filter((name) => name.endsWith('.mjs'))) {
    cpSync(resolve(import.meta.dirname, name), join(clone, 'scripts', name));
  }
  writeFileSync(join(clone, 'package.json'), '{"type":"module"}');
  writeFileSync(join(clone, 'package-lock.json'), '{}');
  writeFileSync(join(clone, 'pretend.cjs'), PRETEND);
  program('npm', 'echo "$*" >> installs; exit 1');
  program('chromium', '');
});
afterEach(() => removeFolder(clone));

const program = (name: string, script: string) =>
  writeFileSync(join(clone, 'bin', name), `#!/bin/sh\n${script}\n`, { mode: 0o755 });

/** `npm start` on a computer that has only those programs, and says these versions of its Node. */
function start(pretended: Partial<NodeJS.ProcessVersions>, script = 'start.mjs'): SpawnSyncReturns<string> {
  const env = { PATH: join(clone, 'bin'), HOME: join(clone, 'home'), PRETEND: JSON.stringify(pretended) };
  const args = ['--require', join(clone, 'pretend.cjs'), join(clone, 'scripts', script)];
  return spawnSync(process.execPath, args, { cwd: clone, env, encoding: 'utf8' });
}

const installs = () => existsSync(join(clone, 'installs'));

test.each([
  ['18.20.4', 'Nuvra needs Node.js 20.19 or newer; this is v18.20.4.', false],
  ['20.18.0', 'Nuvra needs Node.js 20.19 or newer; this is v20.18.0.', false],
  ['20.19.0', 'could not be installed. The lines above say why. Node 20 needs a C++ compiler', true],
  ['22.1.0', 'could not be installed. The lines above say why.\n', true],
])('Node %s: %s', (node, sentence, installed) => {
  const { status, stderr } = start({ node });
  expect([status, installs()]).toEqual([1, installed]);
  expect(stderr).toContain(sentence);
});

test('a missing browser is named before anything is installed', () => {
  removeFolder(join(clone, 'bin', 'chromium'));
  expect(start({}).stderr).toContain('Install one of them and start again.');
  expect(installs()).toBe(false);
});

test('a server that runs keeps its files when another start finds a new version', async () => {
  const server = createServer().listen(0, '127.0.0.1');
  await once(server, 'listening');
  const data = join(clone, 'home/.local/share/nuvra-server');
  mkdirSync(data, { recursive: true });
  writeFileSync(join(data, 'running'), `http://127.0.0.1:${(server.address() as AddressInfo).port}`);
  expect(start({}, 'server.mjs')).toMatchObject({ status: 0, stdout: expect.stringContaining('stays as it is') });
  expect(installs()).toBe(false);
  await new Promise((closed) => server.close(closed));
  start({}, 'server.mjs');
  expect(installs()).toBe(true);
});

test.each(['start.mjs', 'server.mjs'])('after an update of Node %s installs the compiled packages anew', (script) => {
  program('npm', 'echo "$*" >> installs');
  start({ modules: '115' }, script);
  start({ modules: '115' }, script);
  expect(readFileSync(join(clone, 'installs'), 'utf8').trim().split('\n')).toHaveLength(1);
  start({ modules: '127' }, script);
  expect(readFileSync(join(clone, 'installs'), 'utf8').trim().split('\n')).toHaveLength(2);
});
