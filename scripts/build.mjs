// Makes the version that the sources stand for, unless it is there: aside, and put in place when it is complete. So
// whatever runs keeps its files, and of two at once the later one finds the place filled. With `--packages` it only brings
// `node_modules` up to date.
import {
  accessSync,
  constants,
  cpSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  symlinkSync,
  unlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { basename, delimiter, dirname, join, relative } from 'node:path';
import { root, run, say, stop } from './setup.mjs';
import {
  allVersions,
  clearPlainBuild,
  DIST,
  folderOf,
  hasPackages,
  isForTests,
  LOOKED,
  NEWEST,
  PACKAGES,
  PARTS,
  partNames,
  runsPlainBuild,
  STAMP,
  settingsIn,
  usableVersions,
  wantedPackages,
  writeServer,
} from './versions.mjs';

const isWindows = process.platform === 'win32';
const HOUR_MS = 3_600_000;
/** What this process makes until it is complete, and what it clears away. */
const ASIDE = join(DIST, `.aside-${process.pid}`);

/**
 * Where somebody works on servers or trusts few packages, their settings leave out what builds the app, or the compiled
 * part of its database. It needs both.
 */
const WHOLE = ['--include=dev', '--include=optional', '--ignore-scripts=false'];

/** Answers where the packages lie. */
async function installPackages() {
  if (hasPackages()) return PACKAGES;
  say('Installing packages (a few minutes the first time)…');
  for (const name of ['package.json', 'package-lock.json', '.npmrc']) {
    if (existsSync(join(root, name))) cpSync(join(root, name), join(ASIDE, name));
  }
  const wanted = wantedPackages();
  // A start by the menu entry or at login may not know where npm is. It lies beside Node.
  const env = isWindows ? {} : { PATH: [process.env.PATH, dirname(process.execPath)].join(delimiter) };
  const args = ['ci', '--no-audit', '--no-fund', ...WHOLE];
  const { code } = await run(isWindows ? 'npm.cmd' : 'npm', args, { show: true, cwd: ASIDE, env });
  if (code !== 0) {
    const needsCompiler = Number(process.versions.node.split('.')[0]) < 22;
    const advice = needsCompiler ? ' Node 20 needs a C++ compiler for them; Node 22 or newer needs none.' : '';
    stop(`The packages could not be installed. The lines above say why.${advice}`);
  }
  const installed = join(ASIDE, 'node_modules');
  writeFileSync(join(installed, basename(STAMP)), wanted);
  if (await runsPlainBuild()) return installed;
  if (hasPackages()) return PACKAGES;
  if (existsSync(PACKAGES)) renameSync(PACKAGES, join(ASIDE, 'former'));
  renameSync(installed, PACKAGES);
  return PACKAGES;
}

/**
 * A copy of the sources, which may change during the build. Its path is plain, since the bundler takes some signs in one
 * for the end of it.
 */
function copySources(packages) {
  const copy = mkdtempSync(join(tmpdir(), 'nuvra-build-'));
  const links = { node_modules: packages, dist: DIST };
  for (const [name, target] of Object.entries(links)) symlinkSync(target, join(copy, name), 'junction');
  process.once('exit', () => {
    // Before the rest goes, which must not reach through them.
    for (const name of Object.keys(links)) unlinkSync(join(copy, name));
    rmSync(copy, { recursive: true });
  });
  for (const name of ['src', ...settingsIn(root)]) {
    cpSync(join(root, name), join(copy, name), { recursive: true, filter: (path) => !isForTests(basename(path)) });
  }
  return copy;
}

async function build(packages) {
  say('Building…');
  const copy = copySources(packages);
  const names = partNames(copy);
  const version = join(ASIDE, 'version');
  // Whatever runs from it leaves its process id there.
  mkdirSync(join(version, 'used'), { recursive: true });
  writeFileSync(join(version, 'parts.json'), JSON.stringify(names));
  const others = usableVersions().map((folder) => [
    folder,
    JSON.parse(readFileSync(join(folder, 'parts.json'), 'utf8')),
  ]);

  async function buildPart([part, [config]]) {
    const [same] = others.find(([, made]) => made[part] === names[part]) ?? [];
    if (same) return cpSync(join(same, part), join(version, part), { recursive: true });
    const outDir = join(copy, 'dist', relative(DIST, version), part);
    const args = ['build', '--config', config, '--outDir', outDir, '--logLevel', 'warn'];
    // A developer's own setting would bring the slow form of the libraries, which is made for finding their faults.
    const options = { cwd: copy, env: { NODE_ENV: 'production' } };
    const { code, output } = await run(process.execPath, ['node_modules/vite/bin/vite.js', ...args], options);
    if (code === 0) return;
    console.error(output);
    stop(`The ${part} could not be built.`);
  }
  await Promise.all(Object.entries(PARTS).map(buildPart));

  const place = folderOf(names);
  mkdirSync(dirname(place), { recursive: true });
  if (!existsSync(place)) renameSync(version, place);
  return place;
}

function leadTo(version, second) {
  utimesSync(version, second, second);
  const link = join(ASIDE, 'newest');
  symlinkSync(isWindows ? version : relative(DIST, version), link, 'junction');
  // Only there a link doesn't take another's place.
  if (isWindows) rmSync(NEWEST, { force: true });
  renameSync(link, NEWEST);
  writeFileSync(LOOKED, `${basename(version)} ${second}`);
  utimesSync(LOOKED, second, second);
  writeServer();
}

function isRunning(pid) {
  try {
    process.kill(Number(pid), 0);
    return true;
  } catch (error) {
    return error.code === 'EPERM';
  }
}

/** Processes of another container can't be seen from here, so the last three versions stay in any case. */
function clearOldVersions() {
  const isUnused = (folder) => !readdirSync(join(folder, 'used')).some(isRunning);
  const isLeft = (name) => name.startsWith('.aside-') && !isRunning(name.slice(7));
  const left = readdirSync(DIST)
    .filter(isLeft)
    .map((name) => join(DIST, name));
  const clear = [
    ...allVersions().slice(3).filter(isUnused),
    ...left.filter((folder) => Date.now() - statSync(folder).mtimeMs > HOUR_MS),
  ];
  for (const folder of clear) renameSync(folder, join(ASIDE, basename(folder)));
}

// Some file systems know whole seconds only, so what changes in this one may count as older.
const second = Math.floor(Date.now() / 1000) - 1;
const isPackagesOnly = process.argv.includes('--packages');
let version = folderOf(partNames());
try {
  accessSync(root, constants.W_OK);
} catch {
  // What somebody else has made ready can be started all the same.
  if (existsSync(version) && !isPackagesOnly) process.exit();
  stop(`Nuvra makes itself ready in ${root}, where it may not write.`);
}
mkdirSync(ASIDE, { recursive: true });
process.once('exit', () => rmSync(ASIDE, { recursive: true, force: true }));
if (isPackagesOnly) {
  const packages = await installPackages();
  if (packages !== PACKAGES)
    stop('An earlier version of Nuvra runs from the packages here. Quit it and its server first.');
} else {
  if (!existsSync(version)) version = await build(await installPackages());
  leadTo(version, second);
  await clearPlainBuild();
  clearOldVersions();
}
