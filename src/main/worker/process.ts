import { type ChildProcess, execFileSync, type StdioOptions } from 'node:child_process';
import { existsSync } from 'node:fs';
import { homedir } from 'node:os';
import spawn from 'cross-spawn';
import { CLAUDE_SIGN_INS, type KeyProvider } from '../../common/agent-tools';
import { trustEnv } from './certificates';

const isWindows = () => process.platform === 'win32';

/** How long a process may take to end by itself before it is forced. */
const FORCE_AFTER_MS = 3000;
/** The same where this program itself is leaving. */
const LAST_WORDS_MS = 300;
const DEFAULT_MAX_BUFFER = 1024 * 1024;

export interface CliOptions {
  cwd?: string;
  env?: NodeJS.ProcessEnv;
  /** No input, output and errors read, unless told otherwise. */
  stdio?: StdioOptions;
  /** All that its standard input holds. */
  input?: string;
}

export interface ExecCliOptions extends Pick<CliOptions, 'cwd' | 'env' | 'input'> {
  /** Milliseconds; none means no limit. */
  timeout?: number;
  /** Most characters of standard output. */
  maxBuffer?: number;
  /** Makes room in it for what is still to come; without that, the command is stopped. */
  makeRoom?: (stdout: string) => string;
}

/** What `execCli` throws: the exit code or the system's code ("ENOENT", "ETIMEDOUT"), and what the command had written. */
export type CliFailure = Error & { code?: number | string; stdout: string; stderr: string };

/**
 * Starts a program found on PATH with its arguments unchanged. On macOS and Linux it leads a process group of its own,
 * so that `killCli` reaches whatever it starts in turn.
 */
export function spawnCli(command: string, args: string[], { input, ...options }: CliOptions = {}): ChildProcess {
  const child = spawn(command, args, {
    stdio: [input === undefined ? 'ignore' : 'pipe', 'pipe', 'pipe'],
    ...options,
    detached: !isWindows(),
    windowsHide: true,
  });
  // Whoever ends without reading it all has said why.
  if (input !== undefined) child.stdin?.on('error', () => {}).end(input);
  return child;
}

/** The shell that the person's account names; null where nobody can work in it, or where it was removed since. */
export function accountShell({ SHELL: shell = '' }: NodeJS.ProcessEnv = process.env): string | null {
  const isUsable = shell.startsWith('/') && !/\/(nologin|false)$/.test(shell) && existsSync(shell);
  return isUsable ? shell : null;
}

/** The one in which agents work. */
export const loginShell = (): string => accountShell() ?? (process.platform === 'darwin' ? '/bin/zsh' : '/bin/sh');

/** The value as one word of a POSIX shell line. */
export function posixShellQuote(value: string): string {
  return `'${value.replaceAll("'", "'\\''")}'`;
}

/** Runs a command to its end; throws a `CliFailure` when it can't start, fails, takes too long or writes too much. */
export function execCli(
  command: string,
  args: string[],
  options: ExecCliOptions = {},
): Promise<{ stdout: string; stderr: string }> {
  const { timeout, maxBuffer = DEFAULT_MAX_BUFFER, makeRoom, ...start } = options;
  return new Promise((resolve, reject) => {
    const child = spawnCli(command, args, start);
    let stdout = '';
    let stderr = '';
    const timer = timeout
      ? setTimeout(() => stop(`${command} timed out after ${timeout}ms`, 'ETIMEDOUT'), timeout)
      : undefined;
    const fail = (error: Error, code?: number | string) => {
      clearTimeout(timer);
      reject(Object.assign(error, code === undefined ? { stdout, stderr } : { code, stdout, stderr }));
    };
    const stop = (reason: string, code?: string) => {
      killCli(child);
      child.stdout?.destroy();
      fail(new Error(reason), code);
    };
    child.stdout?.setEncoding('utf8').on('data', (chunk: string) => {
      stdout += chunk;
      if (stdout.length <= maxBuffer) return;
      if (makeRoom) stdout = makeRoom(stdout);
      else stop(`${command} output exceeded maxBuffer`);
    });
    child.stderr?.setEncoding('utf8').on('data', (chunk: string) => {
      stderr += chunk;
    });
    child.once('error', fail);
    whenEnded(child, (code) => {
      clearTimeout(timer);
      if (code === 0) resolve({ stdout, stderr });
      else fail(new Error(`${command} exited with code ${code ?? 'unknown'}`), code ?? undefined);
    });
  });
}

/**
 * Calls back once when the process has exited and its output is read. Something it left running in the background may
 * hold its output open for ever: then the output counts as read after half a second of silence.
 */
export function whenEnded(child: ChildProcess, callback: (code: number | null) => void): void {
  let silentTicks = 0;
  let timer: NodeJS.Timeout | undefined;
  const end = (code: number | null) => {
    clearInterval(timer);
    child.off('close', end);
    callback(code);
  };
  child.once('close', end);
  child.once('exit', (code) => {
    const onOutput = () => {
      silentTicks = 0;
    };
    child.stdout?.on('data', onOutput);
    child.stderr?.on('data', onOutput);
    timer = setInterval(() => {
      silentTicks += 1;
      if (silentTicks < 5) return;
      child.stdout?.destroy();
      child.stderr?.destroy();
      end(code);
    }, 100);
  });
}

/** Process groups that were asked to end and may still be there, with the time at which they are forced. */
const endingGroups = new Map<number, number>();
let endingTimer: NodeJS.Timeout | undefined;

/** Ends what `spawnCli` has started, with all that this started in turn: asked first, forced after a few seconds. */
export function killCli(child: ChildProcess): void {
  const { pid } = child;
  if (pid === undefined) return;
  if (isWindows()) {
    spawn('taskkill', ['/pid', String(pid), '/T', '/F'], { stdio: 'ignore', windowsHide: true }).on('error', () => {});
    return;
  }
  const deadline = Date.now() + FORCE_AFTER_MS;
  for (const group of groupsBelow(pid)) {
    if (signalGroup(group, 'SIGTERM')) endingGroups.set(group, deadline);
  }
  watchEndingGroups();
}

function watchEndingGroups(): void {
  if (endingTimer || endingGroups.size === 0) return;
  endingTimer = setInterval(() => {
    for (const [group, deadline] of endingGroups) {
      const gone = !signalGroup(group, 0);
      if (!gone && Date.now() < deadline) continue;
      if (!gone) signalGroup(group, 'SIGKILL');
      endingGroups.delete(group);
    }
    if (endingGroups.size > 0) return;
    clearInterval(endingTimer);
    endingTimer = undefined;
  }, 100);
  endingTimer.unref();
}

// When the program itself leaves, nobody will be there to force them later.
process.on('exit', () => {
  // git removes its locks when it is asked to end, and refuses to work where one was left.
  if (endingGroups.size > 0) Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, LAST_WORDS_MS);
  for (const group of endingGroups.keys()) signalGroup(group, 'SIGKILL');
});

/** The process's own group and those that its descendants opened: agent tools give each shell command its own. */
function groupsBelow(pid: number): Set<number> {
  const groups = new Set([pid]);
  let table: string;
  try {
    table = execFileSync('ps', ['-A', '-o', 'pid=,ppid=,pgid='], {
      encoding: 'utf8',
      stdio: ['ignore', 'pipe', 'ignore'],
    });
  } catch {
    return groups;
  }
  const children = new Map<number, { pid: number; group: number }[]>();
  for (const line of table.split('\n')) {
    const [id, parent, group] = line.trim().split(/\s+/).map(Number);
    if (!id || !parent || !group) continue;
    children.set(parent, [...(children.get(parent) ?? []), { pid: id, group }]);
  }
  const open = [pid];
  for (let parent = open.pop(); parent !== undefined; parent = open.pop()) {
    for (const child of children.get(parent) ?? []) {
      groups.add(child.group);
      open.push(child.pid);
    }
  }
  return groups;
}

/** Whether a process exists, also one of another user. */
export function isRunning(pid: number): boolean {
  try {
    return process.kill(pid, 0);
  } catch (error) {
    return (error as NodeJS.ErrnoException).code === 'EPERM';
  }
}

function signalGroup(group: number, signal: NodeJS.Signals | 0): boolean {
  try {
    return process.kill(-group, signal);
  } catch {
    return false;
  }
}

/** Secrets of a workspace server that was started with the same variables as this program. */
const SERVER_SECRETS = /^(ASK_)?NUVRA_(\w+_(KEY|SECRET)|SMTP_URL)$/;

/** This program's variables, for agents and terminals: what they print can be read by everybody in a room. */
export function ownEnv(): NodeJS.ProcessEnv {
  const own = Object.entries(process.env).filter(([name]) => !SERVER_SECRETS.test(name));
  return { ...Object.fromEntries(own), ...trustEnv };
}

/** Keys of the machine that a run takes away from its tool by sending them blank. */
const EMPTY_OVERRIDE_KEYS: Record<KeyProvider, string[]> = {
  cursor: [],
  anthropic: ['ANTHROPIC_API_KEY', ...CLAUDE_SIGN_INS],
  openai: ['OPENAI_API_KEY', 'CODEX_API_KEY'],
};

/** The machine's own ways to Claude that may have an address, headers and models of their own, and those. */
const OWN_WAYS = CLAUDE_SIGN_INS.filter((name) => name !== 'CLAUDE_CODE_OAUTH_TOKEN');
const OF_OWN_WAYS = [
  ...['ANTHROPIC_BASE_URL', 'ANTHROPIC_CUSTOM_HEADERS', 'ANTHROPIC_MODEL', 'ANTHROPIC_SMALL_FAST_MODEL'],
  ...['OPUS', 'SONNET', 'HAIKU'].map((size) => `ANTHROPIC_DEFAULT_${size}_MODEL`),
];

const hasOwnWay = () => OWN_WAYS.some((name) => process.env[name]);

/**
 * For a shell that has read the profile: keeps a run's key from the address of another sign-in, which may stand in this
 * program's own environment alone. An address without one is a proxy, through which all must go.
 */
export function ownWayLine({ ANTHROPIC_API_KEY: key }: Record<string, string>): string {
  if (!key?.trim()) return '';
  const unlessProxy = hasOwnWay() ? '' : `[ -z "${OWN_WAYS.map((name) => `$${name}`).join('')}" ] || `;
  return `${unlessProxy}unset ${OF_OWN_WAYS.join(' ')}; `;
}

/** The environment of an agent run: the machine's, with the run's own variables over it. */
export function agentRunEnv(runEnv: Record<string, string> = {}): NodeJS.ProcessEnv {
  const machine = ownEnv();
  if (runEnv.ANTHROPIC_API_KEY?.trim() && hasOwnWay()) {
    for (const name of OF_OWN_WAYS) delete machine[name];
  }
  const env: NodeJS.ProcessEnv = { ...machine, ...runEnv };
  if (!env.HOME?.trim()) env.HOME = homedir();
  for (const key of Object.values(EMPTY_OVERRIDE_KEYS).flat()) {
    if (env[key]?.trim() === '') delete env[key];
  }
  // Under CI Claude Code insists on a key in the environment and ignores the person's own sign-in.
  if (!env.ANTHROPIC_API_KEY?.trim()) delete env.CI;
  return { ...env, GIT_TERMINAL_PROMPT: '0' };
}
