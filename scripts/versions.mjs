// Finds the version of Nuvra that the sources make, and has it made where it is missing. Runs on a bare clone.
import { createHash } from 'node:crypto';
import {
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  realpathSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs';
import { join } from 'node:path';
import { isAppRunning, runningServer } from './running-app.mjs';
import { root, run, say } from './setup.mjs';

export const DIST = join(root, 'dist');
const VERSIONS = join(DIST, 'versions');
/** Leads to the version that was made or found last. */
export const NEWEST = join(DIST, 'newest');
/** Names it as well, with the second in which somebody last looked at the sources. */
export const LOOKED = join(DIST, 'looked');
export const PACKAGES = join(root, 'node_modules');

/** Compiled packages fit one binary interface of Node on one processor. */
const BUILT_FOR = [process.versions.modules, process.arch].filter((part) => part !== 'x64').join('-');
export const STAMP = join(PACKAGES, `.nuvra-installed-${BUILT_FOR}`);

const digest = (content) => createHash('sha256').update(content).digest('hex');
export const wantedPackages = () => digest(readFileSync(join(root, 'package-lock.json')));
export const hasPackages = () => existsSync(STAMP) && readFileSync(STAMP, 'utf8') === wantedPackages();

/** For the commands that run from `node_modules` themselves. */
export async function ensurePackages() {
  if (!hasPackages()) await make('--packages');
}

/** Each part of a version with its configuration, and what it alone is made of. */
export const PARTS = {
  pages: ['vite.config.ts', 'src/renderer'],
  node: ['vite.node.config.ts', 'src/main', 'src/server', 'src/platform'],
  cli: ['vite.cli.config.ts', 'src/main/worker'],
  bridge: ['vite.bridge.config.ts', 'src/bridge'],
};
export const settingsIn = (folder) => readdirSync(folder).filter((name) => /^(package|tsconfig|vite\.)/.test(name));
export const isForTests = (name) => /^testing$|\.test\.tsx?$/.test(name);

/** A name for each part, which changes with anything that it is made of. */
export function partNames(folder = root) {
  const seen = new Map();
  function digestOf(path) {
    if (!seen.has(path)) seen.set(path, digest(contentOf(path)));
    return seen.get(path);
  }
  function contentOf(path) {
    if (!statSync(join(folder, path)).isDirectory()) return readFileSync(join(folder, path));
    const names = readdirSync(join(folder, path)).filter((name) => !isForTests(name));
    return names.map((name) => `${name} ${digestOf(`${path}/${name}`)}`).join('\n');
  }
  const nameOf = (sources) => digest([...settingsIn(folder), 'src/common', ...sources].map(digestOf).join());
  return Object.fromEntries(Object.entries(PARTS).map(([part, sources]) => [part, nameOf(sources)]));
}

export const folderOf = (names) => join(VERSIONS, `${digest(Object.values(names).join()).slice(0, 16)}-${BUILT_FOR}`);
const fits = (folder) => folder.endsWith(`-${BUILT_FOR}`);

/** The one that was started last comes first. */
export const allVersions = () =>
  (existsSync(VERSIONS) ? readdirSync(VERSIONS) : [])
    .map((name) => join(VERSIONS, name))
    .sort((a, b) => statSync(b).mtimeMs - statSync(a).mtimeMs);
export const usableVersions = () => allVersions().filter(fits);

/**
 * The newest version, unless something has changed since the last look. `find` sees that soonest, and this process can
 * go on meanwhile.
 */
export async function unchangedVersion() {
  if (process.platform === 'win32' || !existsSync(LOOKED)) return null;
  const [name, second] = readFileSync(LOOKED, 'utf8').split(' ');
  const version = join(VERSIONS, name);
  // In a copied clone the file is newer than it says, and the sources may be newer than their build.
  if (!fits(version) || !existsSync(version) || statSync(LOOKED).mtimeMs !== second * 1000) return null;
  const tests = ['(', '-name', 'testing', '-o', '-name', '*.test.ts', '-o', '-name', '*.test.tsx', ')'];
  const changed = ['-prune', '-o', '-cnewer', LOOKED, '-print'];
  const { code, output } = await run('find', ['src', ...settingsIn(root), ...tests, ...changed]);
  return code === 0 && output === '' ? version : null;
}

/** In a process of its own, which leaves nothing in the memory of one that becomes the app. */
async function make(...args) {
  const script = ['scripts/build.mjs', ...args, ...process.argv.slice(2)];
  const { code } = await run(process.execPath, script, { show: true });
  return code === 0;
}

/**
 * The folder of the version that the sources make. With `orFormer` it is an earlier one where that can't be made, as
 * without a network.
 */
export async function ensureVersion({ orFormer = false } = {}) {
  const unchanged = await unchangedVersion();
  if (unchanged) return unchanged;
  if (await make()) return realpathSync(NEWEST);
  const former = usableVersions()[0] ?? (hasPlainBuild() && existsSync(STAMP) ? DIST : null);
  if (!orFormer || !former) process.exit(1);
  say('Nuvra starts in its former version.');
  return former;
}

/** Until the end of 2026 Nuvra ran from plain folders in `dist` and from `node_modules`. */
export const hasPlainBuild = () => existsSync(join(DIST, '.node'));

/** Whether a Nuvra of that time may run, which needs those folders until it has ended. */
export const runsPlainBuild = async () =>
  hasPlainBuild() && ((await isAppRunning()) || (await runningServer()) !== null);

/** For a service that starts the newest server itself. */
export function writeServer() {
  mkdirSync(join(DIST, 'node'), { recursive: true });
  const script = "import { runServer } from '../../scripts/launch.mjs';\n\nawait runServer();\n";
  writeFileSync(join(DIST, 'node/server.js'), script);
}

export async function clearPlainBuild() {
  if (!hasPlainBuild() || (await runsPlainBuild())) return;
  for (const name of readdirSync(DIST)) {
    const isLeft = /^\.?(pages|node|cli|bridge|checked|busy|former-packages)$/.test(name);
    if (isLeft) rmSync(join(DIST, name), { recursive: true, force: true });
  }
  writeServer();
}
