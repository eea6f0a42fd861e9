import type { ChildProcess } from 'node:child_process';
import { AGENT_TOOLS, type AgentBackendKind } from '../../common/agent-tools';
import {
  type CliOptions,
  type ExecCliOptions,
  execCli,
  loginShell,
  ownWayLine,
  posixShellQuote,
  spawnCli,
} from './process';
import { findProgram, searchPath, withSearchPath } from './search-path';

/** The copy of an agent tool that this machine reports and runs. */
export interface InstalledTool {
  kind: AgentBackendKind;
  /** The name that it was found under. */
  command: string;
  path: string;
}

export async function findTool(kind: AgentBackendKind): Promise<InstalledTool | null> {
  for (const [command] of AGENT_TOOLS[kind].versionCommands) {
    const path = await findProgram(command);
    if (path) return { kind, command, path };
  }
  return null;
}

/** `cursor agent` is also installed as `agent` alone. */
const argsFor = ({ command }: InstalledTool, args: string[]) => (args[0] === command ? args.slice(1) : args);

/**
 * All that a login shell gets to read. The tool's own line waits in a variable for `sh`: fish and other shells have
 * other rules of quoting, under which a prompt could end its quotes and run as a command.
 */
const LOGIN_LINE = `exec /bin/sh -c 'eval "$NUVRA_TOOL_LINE"'`;

/** Variables that hold whatever the profile says of them; blank ones are gone. */
const asShellLines = (variables: Record<string, string>) =>
  Object.entries(variables)
    .filter(([name]) => /^[A-Za-z_]\w*$/.test(name))
    .map(([name, value]) => (value.trim() ? `export ${name}=${posixShellQuote(value)}; ` : `unset ${name}; `))
    .join('');

/** A proxy can't reach this computer's own programs, such as the relay of a run's calls. */
const LOOPBACK = '127.0.0.1,localhost';
/** The profile may name the proxy. A star alone means that there is none for anything. */
const LOOPBACK_LINE = `NO_PROXY="\${NO_PROXY:-$no_proxy}"; [ "$NO_PROXY" = '*' ] || NO_PROXY="\${NO_PROXY:+$NO_PROXY,}${LOOPBACK}"; export NO_PROXY no_proxy="$NO_PROXY"; `;

/**
 * Starts an agent tool as the person's own terminal would: through a login shell, with the variables of their profile.
 * That may also set the person's own keys, so the run's variables are given once more after it. PATH is known already,
 * and better than from a shell that isn't interactive.
 */
export function spawnTool(
  tool: InstalledTool,
  args: string[],
  { runEnv = {}, ...options }: CliOptions & { runEnv?: Record<string, string> } = {},
): ChildProcess {
  const env = withSearchPath(options.env ?? process.env);
  const words = [tool.path, ...argsFor(tool, args)];
  if (process.platform === 'win32') {
    const noProxy = Object.entries(env).find(([name]) => /^no_proxy$/i.test(name)) ?? ['NO_PROXY', ''];
    if (noProxy[1] !== '*') env[noProxy[0]] = [noProxy[1], LOOPBACK].filter(Boolean).join(',');
    return spawnCli(words[0]!, words.slice(1), { ...options, env });
  }
  const path = `PATH=${posixShellQuote(searchPath())}:"$PATH"`;
  const line = `unset NUVRA_TOOL_LINE; ${ownWayLine(runEnv)}${asShellLines(runEnv)}${LOOPBACK_LINE}${path}; exec ${words.map(posixShellQuote).join(' ')}`;
  return spawnCli(loginShell(), ['-lc', LOGIN_LINE], { ...options, env: { ...env, NUVRA_TOOL_LINE: line } });
}

/** For asking installed tools about themselves: without colours. */
const plainEnv = (): NodeJS.ProcessEnv => ({ ...process.env, NO_COLOR: '1', FORCE_COLOR: '0' });

/** Asks an agent tool for something, directly; fails like `execCli`, with "ENOENT" where it isn't installed. */
export async function execTool(
  wanted: AgentBackendKind | InstalledTool,
  args: string[],
  { env = plainEnv(), ...options }: ExecCliOptions = {},
): Promise<{ stdout: string; stderr: string }> {
  const tool = typeof wanted === 'string' ? await findTool(wanted) : wanted;
  if (!tool) {
    const message = `${AGENT_TOOLS[wanted as AgentBackendKind].program} CLI not found`;
    throw Object.assign(new Error(message), { code: 'ENOENT', stdout: '', stderr: '' });
  }
  return execCli(tool.path, argsFor(tool, args), { ...options, env: withSearchPath(env) });
}
