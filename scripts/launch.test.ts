/*
 * Runs a copy of `launch.mjs` as a real process in a temporary folder, between a small host and a
 * small server that are written there as text. Neither shares memory with the tests, so both
 * append lines to a file named `log`, and the tests poll it to learn what happened and in which
 * order. `launch()` writes the two programs, starts the launcher and gives a promise of its exit
 * code. The tests of the closed terminal and of npm write programs of their own instead.
 */
import { execFileSync, type SpawnOptionsWithoutStdio, spawn } from 'node:child_process';
import { cpSync, existsSync, mkdirSync, mkdtempSync, readFileSync, realpathSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { spawn as openTerminal } from '@lydell/node-pty';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { removeFolder } from '../test/remove-folder';

/** Both programs write what happens to them into one log. */
const LOG = `
import { appendFileSync } from 'node:fs';
const log = (line) => appendFileSync('log', line + '\\n');
`;
/**
 * `setTimeout` is replaced before `startServer` is called, so a wait of 1000 ms that is set from
 * then on in this process lasts 50. The platform changes only once SIGTERM comes, so starting runs
 * as on the real system and only `stop()` takes the Windows way. Exit code 7 shows that the host
 * itself ended the process, after its server.
 */
const HOST = `${LOG}
export async function runHost({ startServer }) {
  const later = globalThis.setTimeout;
  globalThis.setTimeout = (work, ms) => later(work, ms / 20);
  const server = startServer((reason) => log('failure: ' + (reason || 'none')));
  process.on('SIGTERM', async () => {
    if (process.env.AS_ON_WINDOWS) Object.defineProperty(process, 'platform', { value: 'win32' });
    await server.stop();
    log('app ends');
    process.exit(7);
  });
  log('told ' + (await server.address.then(({ url }) => url, (error) => error.message)));
}
`;
/**
 * The empty listener for `disconnect` matters: Node keeps a child alive for its channel while such
 * a listener exists. After SIGTERM has cleared the interval, the process therefore ends only once
 * the launcher closes the channel too.
 */
const SERVER = `${LOG}
const stop = () => { log('server ends'); clearInterval(life); };
const life = setInterval(() => {}, 1000);
process.once('SIGTERM', stop);
process.on('disconnect', () => {});
log('server ' + process.pid);
console.log('Nuvra server listening on http://127.0.0.1:1');
`;

let folder: string;
beforeEach(() => {
  // The temporary folder can be a link, as on macOS. A child reports its working directory with
  // links resolved, so paths compared with it must be resolved as well.
  folder = realpathSync(mkdtempSync(join(tmpdir(), 'nuvra-launch-')));
  mkdirSync(join(folder, 'dist/node'), { recursive: true });
  cpSync(resolve(import.meta.dirname, 'launch.mjs'), join(folder, 'scripts/launch.mjs'));
  // Without this type, Node could take the `.js` programs in `dist/node` for CommonJS, where their
  // imports fail.
  writeFileSync(join(folder, 'package.json'), '{"type":"module"}');
});
afterEach(() => removeFolder(folder));

/**
 * Empty until a program has written its first line, so tests may poll from the start.
 */
const log = () => (existsSync(join(folder, 'log')) ? readFileSync(join(folder, 'log'), 'utf8').trim().split('\n') : []);

/**
 * The digit keeps "server ends" out of the count.
 */
const servers = () => log().filter((line) => /^server \d/.test(line));
/**
 * Takes the newest server: "server 4711" without its first 7 characters is the process id 4711.
 * SIGKILL can't be handled, so the server breaks down without a last word.
 */
const killServer = () => process.kill(Number(servers().at(-1)!.slice(7)), 'SIGKILL');

function launch(server: string, options: SpawnOptionsWithoutStdio = {}) {
  writeFileSync(join(folder, 'dist/node/host.js'), HOST);
  writeFileSync(join(folder, 'dist/node/server.js'), server);
  const launcher = spawn(process.execPath, [join(folder, 'scripts/launch.mjs')], { cwd: folder, ...options });
  // `close` comes after the output streams have ended too. The code is null where a signal ended
  // the launcher.
  const ended = new Promise<number | null>((done) => launcher.on('close', done));
  return { launcher, ended };
}

test('the app hears where its server answers; one that breaks down is replaced, and the last ends when told', async () => {
  const { launcher, ended } = launch(SERVER);
  await vi.waitFor(() => expect(log()).toContain('told http://127.0.0.1:1'));
  killServer();
  // The server listens for SIGTERM before it logs its id, so once the second id is there, the
  // launcher may be told to end.
  await vi.waitFor(() => expect(servers()).toHaveLength(2));
  launcher.kill('SIGTERM');
  // A server whose channel stays open would never end.
  expect(await ended).toBe(7);
  // This order shows that `stop()` waits for the server's last line before the host goes on.
  expect(log().slice(-2)).toEqual(['server ends', 'app ends']);
});

test('the app hears why a server can’t start again, until it can, and of a later trouble its own reason', async () => {
  // Each new server reads the file `trouble` when it starts. Without the file it gives its
  // address, with "unknown" it exits without a word, and any other text it sends as its failure,
  // exiting only once the message is out.
  const server = `import { existsSync, readFileSync } from 'node:fs';
    ${LOG} log('server ' + process.pid);
    const trouble = existsSync('trouble') && readFileSync('trouble', 'utf8');
    const stop = () => process.exit(1);
    process.on('disconnect', stop);
    if (!trouble) console.log('Nuvra server listening on http://127.0.0.1:1');
    else if (trouble === 'unknown') stop();
    else process.send({ failure: trouble }, stop);`;
  const { launcher, ended } = launch(server);
  await vi.waitFor(() => expect(log()).toContain('told http://127.0.0.1:1'));
  // Written before the kill, so that the replacement already finds it.
  writeFileSync(join(folder, 'trouble'), 'The disk is full.');
  killServer();
  await vi.waitFor(() => expect(log()).toContain('failure: The disk is full.'));
  rmSync(join(folder, 'trouble'));
  // No test step starts a server here: the launcher has to keep trying by itself until one start
  // succeeds, which it reports with an empty reason.
  await vi.waitFor(() => expect(log()).toContain('failure: none'));
  writeFileSync(join(folder, 'trouble'), 'unknown');
  killServer();
  // The general reason must come here, not the full disk from before.
  await vi.waitFor(() => expect(log()).toContain('failure: The workspace server ended before it was ready.'));
  launcher.kill('SIGTERM');
  await ended;
});

test('on Windows, where a signal is force, the server is told by its channel', async () => {
  // This server has no handler for SIGTERM, so a signal would end it before it could log "saves".
  const server = `${LOG} process.on('disconnect', () => { log('saves'); process.exit(); }); setInterval(() => {}, 1000);
    console.log('Nuvra server listening on http://127.0.0.1:1');`;
  const { launcher, ended } = launch(server, { env: { ...process.env, AS_ON_WINDOWS: '1' } });
  await vi.waitFor(() => expect(log()).toContain('told http://127.0.0.1:1'));
  launcher.kill('SIGTERM');
  expect(await ended).toBe(7);
  expect(log().slice(-2)).toEqual(['saves', 'app ends']);
});

test.each([
  ['', 'The workspace server ended before it was ready.'],
  ["process.send({ failure: 'The port is taken.' });", 'The port is taken.'],
])('the app hears why its server can not start: %s', async (says, reason) => {
  // Setting `exitCode` instead of calling `exit()` lets Node send the message before the process
  // ends. Nobody stops the launcher here: it must end by itself once the start has failed.
  await launch(`${says} process.exitCode = 1;`).ended;
  expect(log()).toEqual([`told ${reason}`]);
});

test('an app whose terminal was closed goes on, and takes no failure to write there for its own', async () => {
  // The listeners are in place before "open" is printed, so the test closes the terminal only
  // after that. Writing to a closed terminal fails, and a failure that reached `uncaughtException`
  // would add its message to the log. The 100 ms leave time for one that comes late.
  const host = `${LOG}
    export const runHost = () => console.log('open');
    process.on('uncaughtException', ({ message }) => log(message));
    setInterval(() => {}, 1000);
    // It comes from the terminal and again from the shell.
    process.on('SIGHUP', () => console.error('Nobody reads this.'));
    process.once('SIGHUP', () => setTimeout(() => process.exit(log('goes on')), 100));`;
  writeFileSync(join(folder, 'dist/node/host.js'), host);
  const terminal = openTerminal(process.execPath, [join(folder, 'scripts/launch.mjs')], { cwd: folder });
  await new Promise<void>((done) => terminal.onData((text) => text.includes('open') && done()));
  // Not in its types: as when its window is closed.
  (terminal as unknown as { destroy(): void }).destroy();
  await vi.waitFor(() => expect(log()).toContain('goes on'));
  expect(log()).toEqual(['goes on']);
});

test('relative data folders count from where the app was started, not from its own folder', async () => {
  const cwd = join(folder, 'elsewhere');
  mkdirSync(cwd);
  const env = { ...process.env, NUVRA_USER_DATA: 'app', NUVRA_SERVER_DATA: 'server' };
  // The log is still read from `folder`, so this also needs the server to run there and not in
  // `cwd`. Hence relative paths must be made absolute before it starts.
  await launch(`${LOG} log(process.env.NUVRA_USER_DATA); log(process.env.NUVRA_SERVER_DATA);`, { cwd, env }).ended;
  expect(log().slice(0, 2)).toEqual([join(cwd, 'app'), join(cwd, 'server')]);
});

test('an app that npm has started leaves npm’s own variables and tools behind, and keeps the person’s', () => {
  const setup = JSON.stringify(resolve(import.meta.dirname, 'setup.mjs'));
  const start = `import { endWithNpm } from ${setup}; endWithNpm(); console.log(JSON.stringify(process.env));`;
  writeFileSync(join(folder, 'start.mjs'), start);
  writeFileSync(join(folder, 'package.json'), '{"scripts":{"outer":"npm start --silent","start":"node start.mjs"}}');
  const { PATH, HOME } = process.env;
  // The registry is the person's own although its name begins like npm's variables, and the line
  // break and "=" in the last value must survive as they are.
  const person = { PATH, HOME, npm_config_registry: 'http://127.0.0.1:9/', NUVRA_OWN: 'a=b\nc' };
  // npm sets EDITOR and COLOR for its scripts too. In the first round they must be gone, in the
  // second they must keep the person's values.
  for (const more of [{}, { EDITOR: 'nano', COLOR: 'x' }]) {
    // "outer" starts npm from within npm, so its variables and folders in PATH are added twice.
    for (const script of ['start', 'outer']) {
      const env = { ...person, ...more };
      const output = execFileSync('npm', ['run', script, '--silent'], { cwd: folder, env, encoding: 'utf8' });
      // What shells add to any program.
      const { PWD, OLDPWD, SHLVL, _, ...left } = JSON.parse(output);
      expect(left).toEqual({ ...env, PATH: expect.not.stringMatching(/node_modules\/\.bin|node-gyp-bin/) });
    }
  }
});
