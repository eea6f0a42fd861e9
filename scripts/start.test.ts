import { type SpawnSyncReturns, spawn, spawnSync } from 'node:child_process';
import { once } from 'node:events';
import {
  cpSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  statSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { type AddressInfo, createServer } from 'node:net';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { removeFolder } from '../test/remove-folder';

/** What this Node tells of itself can be changed before the start reads it. */
const PRETEND = `
const { arch = 'x64', ...told } = JSON.parse(process.env.PRETEND);
Object.defineProperty(process, 'arch', { value: arch });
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

type Pretended = Partial<NodeJS.ProcessVersions> & { arch?: string };

const environment = (pretended: Pretended = {}) => ({
  PATH: join(clone, 'bin'),
  HOME: join(clone, 'home'),
  PRETEND: JSON.stringify(pretended),
});

/** `npm start` on a computer that has only those programs, and says these versions of its Node. */
function start(
  pretended: Pretended,
  script = 'start.mjs',
  more: string[] = [],
  variables: NodeJS.ProcessEnv = {},
): SpawnSyncReturns<string> {
  const args = ['--require', join(clone, 'pretend.cjs'), join(clone, 'scripts', script), ...more];
  return spawnSync(process.execPath, args, {
    cwd: clone,
    env: { ...environment(pretended), ...variables },
    encoding: 'utf8',
  });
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

test('a person’s own settings for npm and Node leave out nothing that the app needs', () => {
  program(
    'npm',
    `echo "$*" > installs; /bin/mkdir -p node_modules/vite/bin
    echo "console.log('built for ' + process.env.NODE_ENV); process.exit(1)" > node_modules/vite/bin/vite.js`,
  );
  for (const NODE_ENV of ['production', 'development']) {
    expect(start({}, 'server.mjs', [], { NODE_ENV }).stderr).toContain('built for production');
  }
  // Said on the command line, which goes before the environment and every file of settings.
  const said = readFileSync(join(clone, 'installs'), 'utf8').split(/\s/);
  expect(said).toEqual(expect.arrayContaining(['--include=dev', '--include=optional', '--ignore-scripts=false']));
});

test('a missing browser is named before anything is installed', () => {
  removeFolder(join(clone, 'bin', 'chromium'));
  expect(start({}).stderr).toContain('Install one of them and start again.');
  expect(start({}, 'start.mjs', ['--browser=/gone']).stderr).toContain(
    'NUVRA_BROWSER names /gone, which is no program',
  );
  expect(installs()).toBe(false);
});

test('the menu entry and links name the browser, but no piece of a link does', () => {
  removeFolder(join(clone, 'bin', 'chromium'));
  start({}, 'start.mjs', ['nuvra://auth?code=', '--browser=/bin/sh']);
  expect(installs()).toBe(false);
  start({}, 'start.mjs', ['--browser=/bin/sh', 'nuvra://auth?code=1']);
  expect(installs()).toBe(true);
});

/** What runs from the clone's files, as others see it. */
const running = {
  async server(data = join(clone, 'home/.local/share/nuvra-server')) {
    const server = createServer().listen(0, '127.0.0.1');
    await once(server, 'listening');
    mkdirSync(data, { recursive: true });
    writeFileSync(join(data, 'running'), `http://127.0.0.1:${(server.address() as AddressInfo).port}`);
    return server;
  },
  async app() {
    mkdirSync(join(clone, 'home/.config/Nuvra'), { recursive: true });
    const server = createServer().listen(join(clone, 'home/.config/Nuvra/instance.sock'));
    await once(server, 'listening');
    return server;
  },
};

/** A clone that was ready before `git pull`. */
function makeFormerVersion(): void {
  writeFileSync(join(clone, 'node_modules', `.nuvra-installed-${process.versions.modules}`), 'former');
  mkdirSync(join(clone, 'node_modules/better-sqlite3'));
  writeFileSync(join(clone, 'node_modules/better-sqlite3/index.js'), '');
  for (const part of ['pages', 'node', 'cli', 'bridge']) {
    mkdirSync(join(clone, 'dist', part), { recursive: true });
    writeFileSync(join(clone, 'dist', `.${part}`), '');
  }
  writeFileSync(join(clone, 'dist/node/host.js'), `export const runHost = () => console.log('former app');`);
  writeFileSync(join(clone, 'dist/node/server.js'), `console.log('former server');`);
}

test.each([
  ['server.mjs', 'server', 'stays as it is'],
  ['start.mjs', 'server', 'former app'],
  ['server.mjs', 'app', 'former server'],
] as const)('%s leaves the files of a running %s alone', async (script, program, sentence) => {
  makeFormerVersion();
  const server = await running[program]();
  expect(start({}, script)).toMatchObject({ status: 0, stdout: expect.stringContaining(sentence) });
  expect(installs()).toBe(false);
  await new Promise((closed) => server.close(closed));
  start({}, script);
  expect(installs()).toBe(true);
});

test('agents don’t get this project’s own tools, also where `node --run` or Bun starts it', () => {
  makeFormerVersion();
  writeFileSync(join(clone, 'dist/node/host.js'), 'export const runHost = () => console.log(process.env.PATH);');
  const [own, others] = [join(clone, 'node_modules/.bin'), join(clone, 'bin')];
  const { stdout } = start({}, 'start.mjs', [], { PATH: [own, others].join(':') });
  expect(stdout.trim().split('\n')).toContain(others);
});

test.each([
  ['start.mjs', 'former app'],
  ['server.mjs', 'former server'],
])('without a network %s starts the former version, and gets the new one later', (script, sentence) => {
  makeFormerVersion();
  // Left by an earlier update that was ended while it cleared up.
  mkdirSync(join(clone, 'dist/.former-packages'));
  // As npm does it: what was there goes first.
  program('npm', 'echo "$*" >> installs; /bin/rm -rf node_modules; /bin/mkdir node_modules; exit 1');
  for (const _ of [1, 2])
    expect(start({}, script)).toMatchObject({ status: 0, stdout: expect.stringContaining(sentence) });
  program('npm', 'echo "$*" >> installs; /bin/mkdir -p node_modules/new; kill -9 $PPID');
  start({}, script);
  program('npm', 'echo "$*" >> installs; /bin/rm -rf node_modules; /bin/mkdir -p node_modules/new');
  start({}, script);
  expect(readdirSync(join(clone, 'node_modules'))).toContain('new');
  expect(readdirSync(join(clone, 'dist'))).not.toContain('.former-packages');
});

test('so does the menu entry, which names the data of that server', async () => {
  makeFormerVersion();
  const server = await running.server(join(clone, 'team'));
  start({}, 'start.mjs', [`--server-data=${join(clone, 'team')}`]);
  expect(installs()).toBe(false);
  await new Promise((closed) => server.close(closed));
});

test.each(['start.mjs', 'server.mjs'])('after an update of Node %s installs the compiled packages anew', (script) => {
  program('npm', 'echo "$*" >> installs; /bin/mkdir -p node_modules');
  start({ modules: '115' }, script);
  start({ modules: '115' }, script);
  expect(readFileSync(join(clone, 'installs'), 'utf8').trim().split('\n')).toHaveLength(1);
  start({ modules: '127' }, script);
  expect(readFileSync(join(clone, 'installs'), 'utf8').trim().split('\n')).toHaveLength(2);
  // As where a Mac's Node for the former processor is replaced.
  start({ modules: '127', arch: 'arm64' }, script);
  expect(readFileSync(join(clone, 'installs'), 'utf8').trim().split('\n')).toHaveLength(3);
});

test('of two first starts at once only one installs, and one that was killed holds nobody up', async () => {
  program('npm', 'echo "$*" >> installs; /bin/mkdir -p node_modules; while [ ! -e go ]; do /bin/sleep 0.05; done');
  const begin = () => {
    const child = spawn(process.execPath, [join(clone, 'scripts/start.mjs')], { cwd: clone, env: environment() });
    const said = { text: '' };
    child.stdout.on('data', (text) => (said.text += text));
    return { child, said, ended: once(child, 'exit') };
  };
  const count = () => (installs() ? readFileSync(join(clone, 'installs'), 'utf8').trim().split('\n').length : 0);
  const killed = begin();
  await vi.waitUntil(() => count() === 1);
  killed.child.kill('SIGKILL');
  await killed.ended;
  const first = begin();
  await vi.waitUntil(() => count() === 2);
  const second = begin();
  await vi.waitUntil(() => second.said.text.includes('This one waits'));
  // As after the computer has slept.
  const busy = join(clone, 'dist/.busy');
  utimesSync(busy, 1, 1);
  await vi.waitUntil(() => (statSync(busy, { throwIfNoEntry: false })?.mtimeMs ?? 0) > 1000);
  writeFileSync(join(clone, 'go'), '');
  await Promise.all([first.ended, second.ended]);
  expect(count()).toBe(2);
});
