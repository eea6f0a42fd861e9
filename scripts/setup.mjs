// What the commands need before they can do anything: packages, a browser and a fresh build.
// Runs on a bare clone, so it imports no package.
import { spawn, spawnSync } from 'node:child_process';
import { createHash } from 'node:crypto';
import {
  accessSync,
  constants,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmdirSync,
  rmSync,
  statSync,
  symlinkSync,
  unlinkSync,
  utimes,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { homedir, tmpdir } from 'node:os';
import { delimiter, dirname, join, resolve, sep } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { fileURLToPath } from 'node:url';
import { argumentOf } from './running-app.mjs';

export const root = resolve(dirname(fileURLToPath(import.meta.url)), '..');
const npm = process.platform === 'win32' ? 'npm.cmd' : 'npm';

export const say = (line) => console.log(`• ${line}`);

export function stop(sentence) {
  console.error(`\n${sentence}\n`);
  process.exit(1);
}

/** Runs a command in the project's folder; its output is kept and shown when it fails, or shown at once. */
export function run(command, args, { show = false, env, onOutput } = {}) {
  return new Promise((done) => {
    const child = spawn(command, args, {
      cwd: root,
      env: { ...process.env, ...env },
      stdio: show ? 'inherit' : ['ignore', 'pipe', 'pipe'],
      // A start by a link or at login has no console, and each program would open its own.
      windowsHide: true,
      shell: process.platform === 'win32' && command.endsWith('.cmd'),
    });
    let output = '';
    child.stdout?.on('data', (chunk) => (output += chunk));
    onOutput?.(child.stdout);
    child.stderr?.on('data', (chunk) => (output += chunk));
    child.on('error', (error) => done({ code: 1, output: String(error) }));
    child.on('close', (code) => done({ code: code ?? 1, output }));
  });
}

const [major, minor] = process.versions.node.split('.').map(Number);
if (major < 20 || (major === 20 && minor < 19)) stop(`Nuvra needs Node.js 20.19 or newer; this is ${process.version}.`);

/**
 * npm and all that start scripts like it put this project's own tools first on the search path. The app's agents and
 * terminals must not get those.
 */
const withoutOwnTools = (path) => {
  const folders = path.split(delimiter);
  return folders
    .slice(folders.findLastIndex((folder) => folder.endsWith('node-gyp-bin')) + 1)
    .filter((folder) => folder !== join(root, 'node_modules', '.bin'))
    .join(delimiter);
};

/** A signal to npm ends only the shell between npm and this process; this passes it on. */
export function endWithNpm() {
  if (process.env.PATH) process.env.PATH = withoutOwnTools(process.env.PATH);
  if (!process.env.npm_lifecycle_event) return;
  const shell = process.ppid;
  setInterval(() => process.ppid !== shell && process.kill(process.pid, 'SIGTERM'), 500).unref();
  // What the app opens outside may start it again, without npm.
  delete process.env.npm_lifecycle_event;
}

/** Named after Node's binary interface and what it was built for, since compiled packages fit one of these only. */
const BUILT_FOR = [process.versions.modules, process.arch].filter((part) => part !== 'x64').join('-');
const PACKAGES = join(root, 'node_modules');
const STAMP = join(PACKAGES, `.nuvra-installed-${BUILT_FOR}`);
/** Those of the former version, until the new ones are complete: without a network there would be neither. */
const FORMER = join(root, 'dist', '.former-packages');

const wantedPackages = () =>
  createHash('sha256')
    .update(readFileSync(join(root, 'package-lock.json')))
    .digest('hex');

const hasPackages = () => existsSync(STAMP) && readFileSync(STAMP, 'utf8') === wantedPackages();

function needFolder() {
  try {
    accessSync(root, constants.W_OK);
  } catch {
    stop(`Nuvra makes itself ready in ${root}, where it may not write.`);
  }
}

/** Holds the id of the process that installs or builds here, which renews the file's date as long as it does. */
const BUSY = join(root, 'dist', '.busy');
const RENEW_MS = 1000;
const LOOK_MS = RENEW_MS / 5;

function hasHolderEnded() {
  try {
    process.kill(Number(readFileSync(BUSY, 'utf8')), 0);
    return false;
  } catch (error) {
    return error.code === 'ESRCH';
  }
}

/** Another program may have the holder's id by now. */
function isUnrenewed() {
  const found = statSync(BUSY, { throwIfNoEntry: false });
  return found !== undefined && Date.now() - found.mtimeMs > 15 * RENEW_MS;
}

/** Two starts at once would take each other's files away. The later one waits, and mostly finds everything done. */
async function alone(work) {
  needFolder();
  mkdirSync(dirname(BUSY), { recursive: true });
  let looks = 0;
  for (let isTold = false; ; isTold = true) {
    try {
      writeFileSync(BUSY, String(process.pid), { flag: 'wx' });
      break;
    } catch (error) {
      if (error.code !== 'EEXIST') throw error;
    }
    // A computer that has slept wakes both starts, and the other one needs a moment to renew it.
    looks = isUnrenewed() ? looks + 1 : 0;
    if (hasHolderEnded() || looks * LOOK_MS > 3 * RENEW_MS) rmSync(BUSY, { force: true });
    else if (!isTold) say('Another start is getting Nuvra ready. This one waits for it.');
    await sleep(LOOK_MS);
  }
  // Whoever clears the folder meanwhile takes it away, which must not end the work.
  const renewing = setInterval(() => utimes(BUSY, new Date(), new Date(), () => {}), RENEW_MS);
  const leave = () => rmSync(BUSY, { force: true });
  process.once('exit', leave);
  await work();
  clearInterval(renewing);
  process.off('exit', leave);
  leave();
}

/** With `former`, parts that can start as they are, a failure ends nothing: false, and they stay what they were. */
export async function ensurePackages({ former } = {}) {
  if (!hasPackages()) await alone(() => install(former));
  return hasPackages();
}

function setFormerAside() {
  // Beside complete packages lies only what a start that was ended had no time to remove.
  if (existsSync(STAMP)) rmSync(FORMER, { recursive: true, force: true });
  if (existsSync(FORMER)) return;
  try {
    renameSync(PACKAGES, FORMER);
  } catch {
    // There are none, or something still uses them.
  }
}

function bringFormerBack() {
  if (!existsSync(FORMER)) return;
  rmSync(PACKAGES, { recursive: true, force: true });
  renameSync(FORMER, PACKAGES);
}

/**
 * Where somebody works on servers or trusts few packages, their settings leave out what builds the app, or the compiled
 * part of its database. It needs both.
 */
const WHOLE = ['--include=dev', '--include=optional', '--ignore-scripts=false'];

async function install(former) {
  if (hasPackages()) return;
  say('Installing packages (a few minutes the first time)…');
  // A start by the menu entry or at login may not know where npm is. It lies beside Node.
  const env =
    process.platform === 'win32' ? {} : { PATH: [process.env.PATH, dirname(process.execPath)].join(delimiter) };
  setFormerAside();
  const { code } = await run(npm, ['ci', '--no-audit', '--no-fund', ...WHOLE], { show: true, env });
  if (code !== 0) {
    bringFormerBack();
    if (former && canStartAsBefore(former)) {
      return say(
        'The new packages could not be installed. The lines above say why. Nuvra starts in its former version.',
      );
    }
    const advice = major < 22 ? ` Node ${major} needs a C++ compiler for them; Node 22 or newer needs none.` : '';
    stop(`The packages could not be installed. The lines above say why.${advice}`);
  }
  writeFileSync(STAMP, wantedPackages());
  rmSync(FORMER, { recursive: true, force: true });
}

// The same in the same order as in src/platform/chromium/find-browser.ts: a profile belongs to one browser.
const BROWSERS = {
  linux: [
    'google-chrome-stable',
    'google-chrome',
    'chromium',
    'chromium-browser',
    'microsoft-edge-stable',
    'microsoft-edge',
  ],
  darwin: ['Google Chrome', 'Chromium', 'Microsoft Edge'].flatMap((name) =>
    ['/Applications', join(homedir(), 'Applications')].map((dir) => `${dir}/${name}.app/Contents/MacOS/${name}`),
  ),
  win32: ['ProgramFiles', 'ProgramFiles(x86)', 'LOCALAPPDATA'].flatMap((folder) =>
    [
      'Google\\Chrome\\Application\\chrome.exe',
      'Chromium\\Application\\chrome.exe',
      'Microsoft\\Edge\\Application\\msedge.exe',
    ].map((path) => join(process.env[folder] ?? 'C:\\', path)),
  ),
};

function isProgram(path) {
  try {
    accessSync(path, constants.X_OK);
    return true;
  } catch {
    return false;
  }
}

function findBrowser() {
  // Starts by the menu entry, by a link or at login have the person's choice among their arguments.
  const named = process.env.NUVRA_BROWSER || argumentOf('--browser=');
  if (named && !isProgram(named)) stop(`NUVRA_BROWSER names ${named}, which is no program that can be started.`);
  if (named) return named;
  for (const name of BROWSERS[process.platform] ?? BROWSERS.linux) {
    const places =
      name.includes('/') || name.includes('\\')
        ? [name]
        : (process.env.PATH ?? '').split(delimiter).map((dir) => join(dir, name));
    const found = places.find(isProgram);
    if (found) return found;
  }
  return null;
}

/** Installs system packages where that is possible without asking: on Debian, as root. */
async function installFromSystem(what, packages) {
  if (process.platform !== 'linux' || process.getuid?.() !== 0 || spawnSync('apt-get', ['--version']).status !== 0)
    return;
  say(`Installing ${what}…`);
  const env = { DEBIAN_FRONTEND: 'noninteractive' };
  await run('apt-get', ['update', '-qq'], { env });
  const { code, output } = await run('apt-get', ['install', '-y', '-qq', ...packages], { env });
  if (code !== 0) console.error(output);
}

/** The browser that draws the windows. */
export async function ensureBrowser() {
  let browser = findBrowser();
  if (!browser) {
    await installFromSystem('Chromium', ['chromium']);
    browser = findBrowser();
  }
  if (!browser) stop('Nuvra draws its windows with Chromium, Chrome or Edge. Install one of them and start again.');
  return browser;
}

/** What the test on a bare desktop needs. Without it that test is reported as skipped. */
export async function ensureVirtualScreen() {
  const isMissing = ['Xvfb', 'xdotool'].some((tool) => spawnSync(tool, ['-help']).error);
  if (isMissing) await installFromSystem('a virtual screen', ['xvfb', 'xdotool']);
}

/** What the tests with a recorded voice need. Without it they are reported as skipped. */
export async function ensureSpeechRecogniser() {
  const parts = ['model/en-us', 'test/data'].map((part) => `/usr/share/pocketsphinx/${part}`);
  if (!['/usr/bin/pocketsphinx_continuous', ...parts].every(existsSync)) {
    await installFromSystem('a speech recogniser', ['pocketsphinx', 'pocketsphinx-en-us', 'pocketsphinx-testdata']);
  }
}

const FOR_TESTS = /^testing$|\.test\.tsx?$/;

/** The latest change at or below a path. Every start waits for this, so no folder is `seen` twice. */
function newest(path, seen = new Map()) {
  if (seen.has(path)) return seen.get(path);
  const stat = statSync(path, { throwIfNoEntry: false });
  let latest = stat?.mtimeMs ?? 0;
  if (!stat?.isDirectory()) return latest;
  for (const name of readdirSync(path)) {
    if (!FOR_TESTS.test(name)) latest = Math.max(latest, newest(path + sep + name, seen));
  }
  seen.set(path, latest);
  return latest;
}

const PARTS = [
  { name: 'pages', config: 'vite.config.ts', base: 'src/renderer', sources: ['src/renderer', 'src/common'] },
  { name: 'node', config: 'vite.node.config.ts', sources: ['src/main', 'src/server', 'src/platform', 'src/common'] },
  { name: 'cli', config: 'vite.cli.config.ts', sources: ['src/main/worker', 'src/common'] },
  { name: 'bridge', config: 'vite.bridge.config.ts', sources: ['src/bridge', 'src/common'] },
];

const SOURCES = [...new Set(PARTS.flatMap(({ config, sources }) => [config, ...sources]))];
const BUILD_READS = [...SOURCES, 'package-lock.json'];

/** When a file that the build reads was last changed. */
export const lastSourceChange = () => Math.max(...SOURCES.map((path) => newest(join(root, path))));

/** When that part was last built; 0 while it isn't. */
export function builtAt(name) {
  if (!existsSync(join(root, 'dist', name))) return 0;
  return statSync(join(root, 'dist', `.${name}`), { throwIfNoEntry: false })?.mtimeMs ?? 0;
}

/** Its date is that of the last time when every part was found or made new. */
const CHECKED = join('dist', '.checked');

function date(file, time) {
  writeFileSync(join(root, file), '');
  utimesSync(join(root, file), time, time);
}

/** Whether nothing has changed since the last look. `find` sees that sooner, and this process can go on meanwhile. */
async function isUnchanged() {
  if (process.platform === 'win32' || !PARTS.every(({ name }) => builtAt(name))) return false;
  const tests = ['(', '-name', 'testing', '-o', '-name', '*.test.ts', '-o', '-name', '*.test.tsx', ')'];
  // A copied file may bring a date from before the last look, yet after the build of its part.
  const changed = ['-cnewer', CHECKED, '-print'];
  const { code, output } = await run('find', [...BUILD_READS, ...tests, '-prune', '-o', ...changed]);
  return code === 0 && output === '';
}

function staleParts() {
  const seen = new Map();
  return PARTS.filter(({ name, config, sources }) => {
    const built = builtAt(name);
    return [...sources, config, 'package-lock.json'].some((path) => newest(join(root, path), seen) > built);
  });
}

/** Whether there is nothing to install or build. */
export const isReady = async () => hasPackages() && ((await isUnchanged()) || staleParts().length === 0);

/** Whether getting ready replaces what the app and the server both run from. */
export const replacesShared = () => !hasPackages() || staleParts().some(({ name }) => name === 'node');

export const ALL_PARTS = PARTS.map(({ name }) => name);

/** Whether these parts can start as they are, though there is something newer. */
export const canStartAsBefore = (names = ALL_PARTS) => existsSync(STAMP) && names.every(builtAt);

/** Builds what is older than its sources: every part, or `only` one. */
export async function ensureBuild({ force = false, only } = {}) {
  if (!force && (await isUnchanged())) return;
  const started = new Date();
  const stale = () => (force ? PARTS : staleParts()).filter(({ name }) => !only || name === only);
  if (stale().length > 0) await alone(() => build(stale()));
  if (only) return;
  try {
    date(CHECKED, started);
  } catch {
    // In a folder that somebody else has made ready, each start looks anew.
  }
}

/** The bundler takes these signs in a path for the end of it, so there it works through a link. */
function withPlainPath() {
  if (!/[#?]/.test(root)) return { baseOf: () => [], removeLink() {} };
  const folder = mkdtempSync(join(tmpdir(), 'nuvra-build-'));
  const link = join(folder, 'nuvra');
  symlinkSync(root, link, 'junction');
  // Never recursively: that must not reach through the link.
  const removeLink = () => {
    unlinkSync(link);
    rmdirSync(folder);
  };
  process.once('exit', removeLink);
  return { baseOf: ({ base = '.' }) => [join(link, base)], removeLink };
}

async function build(parts) {
  if (parts.length === 0) return;
  say('Building…');
  const { baseOf, removeLink } = withPlainPath();
  mkdirSync(join(root, 'dist'), { recursive: true });
  await Promise.all(
    parts.map(async (part) => {
      const { name, config } = part;
      // Dated to the start, so that what changes meanwhile is built next time.
      const started = new Date();
      // Half a build must not count as one.
      rmSync(join(root, 'dist', `.${name}`), { force: true });
      const args = ['build', ...baseOf(part), '--config', config, '--logLevel', 'warn'];
      // A developer's own setting would bring the slow form of the libraries, which is made for finding their faults.
      const env = { NODE_ENV: 'production' };
      const { code, output } = await run(process.execPath, ['node_modules/vite/bin/vite.js', ...args], { env });
      if (code !== 0) {
        console.error(output);
        stop(`The ${name} could not be built.`);
      }
      date(join('dist', `.${name}`), started);
    }),
  );
  process.off('exit', removeLink);
  removeLink();
}
