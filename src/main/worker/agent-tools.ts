import { constants } from 'node:fs';
import { access, realpath, stat } from 'node:fs/promises';
import { homedir } from 'node:os';
import { dirname } from 'node:path';
import {
  AGENT_BACKENDS,
  AGENT_TOOLS,
  type AgentBackendKind,
  type ToolAge,
  tooOldText,
  versionNumber,
} from '../../common/agent-tools';
import { succeeds } from '../../common/succeeds';
import type { AgentToolInfo } from '../../common/worker';
import { readLoginPathAgain } from './search-path';
import { isNewer } from './self-update';
import { execTool, findTool, type InstalledTool } from './tool-process';

const PROBE_TIMEOUT_MS = 15_000;
/** For a tool behind a wrapper, whose file stays the same when the tool is updated. */
const ASK_AGAIN_MS = 3600_000;

/**
 * Which agent tools are installed here. Never fails. This is called each minute, and some take two seconds of processor
 * time to say their version.
 */
export function detectAgentTools(): Promise<AgentToolInfo[]> {
  return Promise.all(
    AGENT_BACKENDS.map(async (kind) => {
      const { id, name: label } = AGENT_TOOLS[kind];
      const tool = await findTool(kind);
      if (!tool) return { id, label, installed: false };
      const known = await ageOf(tool, await versionOf(tool, ASK_AGAIN_MS));
      const age = known.tooOld ? await ageOf(tool, await askVersion(tool)) : known;
      return { id, label, installed: true, ...age, path: displayPath(tool.path) };
    }),
  );
}

/**
 * The tool for a run that must ask before it acts, or need not. Throws a sentence that says what to do where it is
 * missing or too old, but not before a second look: people install and update while Nuvra runs.
 */
export async function toolForRun(kind: AgentBackendKind, mustAsk: boolean): Promise<InstalledTool> {
  let tool = await findTool(kind);
  if (!tool) {
    await readLoginPathAgain();
    tool = await findTool(kind);
  }
  const { name, program, oldest } = AGENT_TOOLS[kind];
  if (!tool) throw new Error(`${program} CLI not found — install it and ensure it is on PATH`);
  if (!oldest.runs && !(mustAsk && oldest.asks)) return tool;
  const isRefused = ({ tooOld }: ToolAge) => tooOld === 'to run' || (mustAsk && tooOld === 'to ask');
  let age = await ageOf(tool, await versionOf(tool));
  if (isRefused(age)) age = await ageOf(tool, await askVersion(tool));
  if (isRefused(age)) throw new Error(tooOldText(name, age));
  return tool;
}

/** What each copy has said, with the state of its file at that time. */
const versions = new Map<string, { version: Promise<string>; file: string; askedAt: number }>();

const fileState = ({ path }: InstalledTool) =>
  stat(path).then(
    ({ ino, size, ctimeMs }) => [ino, size, ctimeMs].join(' '),
    () => '',
  );

/** The line in which the tool says its version, as some print news before it; "installed" when it won't say. */
async function askVersion(tool: InstalledTool, file?: string): Promise<string> {
  const state = file ?? (await fileState(tool));
  const [, ...args] = AGENT_TOOLS[tool.kind].versionCommands.find(([command]) => command === tool.command)!;
  const version = execTool(tool, args, { timeout: PROBE_TIMEOUT_MS }).then(
    ({ stdout }) => {
      const lines = stdout.trim().split(/\r?\n/);
      return lines.find((line) => versionNumber(line)) || lines[0] || 'installed';
    },
    () => {
      versions.delete(tool.path);
      return 'installed';
    },
  );
  versions.set(tool.path, { version, file: state, askedAt: Date.now() });
  return version;
}

/** The same without asking again while its file is unchanged: no run should wait for it. */
export async function versionOf(tool: InstalledTool, maxAgeMs = Number.POSITIVE_INFINITY): Promise<string> {
  const file = await fileState(tool);
  const known = versions.get(tool.path);
  const isRight = known?.file === file && Date.now() - known.askedAt < maxAgeMs;
  return isRight ? known.version : askVersion(tool, file);
}

async function ageOf({ kind, path }: InstalledTool, version: string): Promise<ToolAge> {
  const { oldest } = AGENT_TOOLS[kind];
  const number = versionNumber(version);
  const isBefore = (needed: string | null) => Boolean(number && needed && isNewer(needed, number));
  const tooOld = isBefore(oldest.runs) ? 'to run' : isBefore(oldest.asks) ? 'to ask' : undefined;
  if (!tooOld) return { version };
  const file = await realpath(path).catch(() => path);
  const isOwn = await succeeds(access(dirname(file), constants.W_OK));
  return { version, tooOld, update: updateCommand(kind, path, file, isOwn) };
}

/** How each package manager installs the newest version, and what the path of its copies holds. */
const MANAGERS: [pathPart: RegExp, command: string][] = [
  [/[\\/]\.?volta[\\/]/i, 'volta install'],
  [/[\\/]\.bun[\\/]/, 'bun add -g'],
  [/[\\/]\.?pnpm[\\/]/i, 'pnpm add -g'],
  [/[\\/]\.?yarn[\\/]/i, 'yarn global add'],
  [/[\\/]node_modules[\\/]|[\\/]npm[\\/]/, 'npm i -g'],
];

/**
 * The command for the way in which a copy was installed, which the path of its file tells. Beside a Node that came with
 * the system or by an installer, npm can't replace it for a person who may not write there (`isOwn`).
 */
export function updateCommand(kind: AgentBackendKind, path: string, file: string, isOwn = true): string {
  const { npm, brew, self } = AGENT_TOOLS[kind].update;
  // Homebrew's copies may hold the npm package.
  if (/[\\/](Cellar|Caskroom)[\\/]/.test(file)) return `brew upgrade ${brew}`;
  const manager = npm && MANAGERS.find(([part]) => part.test(path) || part.test(file));
  if (!manager) return self;
  const command = `${manager[1]} ${npm}`;
  return isOwn || !file.startsWith('/') || !command.startsWith('npm ') ? command : `sudo ${command}`;
}

/** The path with the home folder shown as "~". */
export function displayPath(path: string): string {
  const home = homedir();
  if (path === home) return '~';
  return path.startsWith(`${home}/`) || path.startsWith(`${home}\\`) ? `~${path.slice(home.length)}` : path;
}
