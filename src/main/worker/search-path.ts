import { constants } from 'node:fs';
import { access, readFile, stat } from 'node:fs/promises';
import { homedir } from 'node:os';
import { delimiter, dirname, join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import type { AgentBackendKind } from '../../common/agent-tools';
import { nodeProgram } from './node-program';
import { execCli, loginShell } from './process';

// One order decides which copy of a program is meant, for what a machine reports and for what it runs: the PATH of this
// process, then that of the person's login shell, then the folders into which agent tools install themselves.

const isWindows = () => process.platform === 'win32';
const MARKER = '__PLOVE_PATH__';
/** How long anybody waits for a login shell whose answer may not matter to them. */
const WAIT_MS = 5000;
/** How long it may take in the background. A profile that is cut off may leave a lock, and be slow from then on. */
const READ_MS = 120_000;

/** Each tool's own folder in the home, besides `.local/bin`. */
const TOOL_FOLDERS: Record<AgentBackendKind, string | null> = {
  opencode: '.opencode/bin',
  'claude-code': '.claude/local',
  cursor: '.cursor/bin',
  codex: null,
};

/** Where agent tools install themselves, whether or not PATH knows. */
function extraBinDirs(): string[] {
  const folders = ['.local/bin', ...Object.values(TOOL_FOLDERS).filter((folder) => folder !== null)];
  return [...folders.map((folder) => join(homedir(), folder)), '/usr/local/bin'];
}

const usualFolders = () => [
  ...extraBinDirs(),
  ...['.bun/bin', '.volta/bin', '.npm-global/bin'].map((folder) => join(homedir(), folder)),
  '/opt/homebrew/bin',
  // npm installs tools beside Node, and some profiles put a version manager's Node on PATH only when it is first used.
  dirname(nodeProgram()),
];

/** The folders that a PATH names. Bash also follows a "~" that was quoted there, and nothing else does. */
const foldersOf = (path: string | undefined) =>
  (path ?? '')
    .split(delimiter)
    .filter(Boolean)
    .map((folder) => folder.replace(/^~(?=\/|$)/, homedir));

interface Reading {
  /** Whose shell it is. */
  of: string;
  /** Until there is an answer, that of the reading before it. */
  folders: string[];
  isDone: boolean;
  ended: Promise<void>;
  /** Settles with `ended`, or when nobody should wait any longer. */
  awaited: Promise<unknown>;
}

let latest: Reading | undefined;
/** The PATH that this process was given, where the login shell's was put before it. */
let givenPath: string | undefined;

/** Where a shell searches for programs; nothing when it doesn't say so. */
async function askShell(flags: string): Promise<string[]> {
  const print = `printf '%s%s%s' ${MARKER} "$PATH" ${MARKER}`;
  const env = { ...process.env, PATH: givenPath ?? process.env.PATH, DISABLE_AUTO_UPDATE: 'true' };
  try {
    const { stdout } = await execCli(loginShell(), [flags, print], { env, timeout: READ_MS });
    return foldersOf(stdout.match(new RegExp(`${MARKER}(.*)${MARKER}`))?.[1]);
  } catch {
    return [];
  }
}

/** On Linux a terminal's bash is no login shell. It reads `.bashrc`, to which the profile needn't lead. */
async function hasOtherTerminal(): Promise<boolean> {
  if (process.platform !== 'linux' || !/\/bash$/.test(process.env.SHELL ?? '')) return false;
  const texts = ['.bashrc', '.bash_profile', '.bash_login', '.profile'].map((name) =>
    readFile(join(homedir(), name), 'utf8').catch(() => null),
  );
  const [terminals, ...profiles] = await Promise.all(texts);
  return terminals !== null && !profiles.find((text) => text !== null)?.includes('bashrc');
}

const shellOwner = () => [process.env.SHELL, homedir()].join(delimiter);

function read(): Reading {
  const of = shellOwner();
  const folders = latest?.of === of ? latest.folders : [];
  const reading: Reading = { of, folders, isDone: false, ended: Promise.resolve(), awaited: Promise.resolve() };
  latest = reading;
  reading.ended = (async () => {
    // A terminal's shell is interactive: much is set only where such a one reads it. Some profiles fail without a terminal.
    const found = isWindows() ? [] : await askShell('-ilc');
    const told = found.length > 0 || isWindows() ? found : await askShell('-lc');
    const inTerminal = (await hasOtherTerminal()) ? await askShell('-ic') : [];
    // Both have the system's folders, which must stay behind those that only the profile puts before them.
    const added = inTerminal.filter((folder) => !told.includes(folder));
    if (added.length + told.length > 0) reading.folders = [...added, ...told];
    reading.isDone = true;
    if (givenPath !== undefined && latest === reading) putLoginPathFirst();
  })();
  reading.awaited = Promise.race([reading.ended, delay(WAIT_MS, undefined, { ref: false })]);
  return reading;
}

const loginReading = () => (latest?.of === shellOwner() ? latest : read());

function putLoginPathFirst(): void {
  const folders = [...(latest?.folders ?? []), ...foldersOf(givenPath), ...usualFolders()];
  process.env.PATH = [...new Set(folders)].join(delimiter);
}

/**
 * Gives this process the search path of the person's login shell: an application started from a desktop has a poor one.
 * Settles after 5 seconds at the latest; what a slow profile says counts as soon as it comes.
 */
export async function loadLoginShellPath(): Promise<void> {
  if (isWindows()) return;
  givenPath = process.env.PATH ?? '';
  await loginReading().awaited;
  putLoginPathFirst();
}

/** While the login shell is being asked: settles when it has answered. */
export const pendingLoginPath = (): Promise<void> | undefined => (latest?.isDone === false ? latest.ended : undefined);

/** Asks the login shell again, for a tool that was installed since. Whoever asks at the same time shares the answer. */
export function readLoginPathAgain(): Promise<void> {
  const reading = loginReading();
  return (reading.isDone ? read() : reading).ended;
}

/** All folders in their order, for a program and whatever it starts in turn. */
export function searchPath(env: NodeJS.ProcessEnv = process.env): string {
  const login = latest?.of === shellOwner() ? latest.folders : [];
  return [...new Set([...foldersOf(env.PATH), ...login, ...usualFolders()])].join(delimiter);
}

/** The variables with that PATH, under whatever name they have it. */
export function withSearchPath(env: NodeJS.ProcessEnv): NodeJS.ProcessEnv {
  const name = Object.keys(env).find((name) => name.toUpperCase() === 'PATH') ?? 'PATH';
  return { ...env, [name]: searchPath() };
}

/** The file that a command means; null when there is none. */
export async function findProgram(command: string): Promise<string | null> {
  const found = await findIn(foldersOf(process.env.PATH), command);
  if (found) return found;
  await loginReading().awaited;
  return findIn(foldersOf(searchPath()), command);
}

async function findIn(folders: string[], command: string): Promise<string | null> {
  for (const folder of folders) {
    for (const extension of isWindows() ? ['.exe', '.cmd', '.bat', ''] : ['']) {
      const path = join(folder, command + extension);
      const isProgram = await stat(path)
        .then((found) => found.isFile() && (isWindows() || access(path, constants.X_OK).then(() => true)))
        .catch(() => false);
      if (isProgram) return path;
    }
  }
  return null;
}
