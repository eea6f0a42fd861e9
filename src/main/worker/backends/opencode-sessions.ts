import { realpath } from 'node:fs/promises';
import { versionOf } from '../agent-tools';
import type { CliFailure } from '../process';
import { execTool, type InstalledTool } from '../tool-process';

const SESSION_LIST_TIMEOUT_MS = 15_000;
const SESSION_LIST_MAX = 16 * 1024 * 1024;
const HELP_TIMEOUT_MS = 20_000;
const PROBE_TTL_MS = 10 * 60_000;

/**
 * Whether to resume a session in this folder. OpenCode lists those of other folders too, and hangs when it is to resume
 * one of them. In doubt yes.
 */
export async function opencodeSessionInDirectory(
  folder: string,
  sessionId: string,
  env: NodeJS.ProcessEnv,
): Promise<boolean> {
  try {
    const { stdout } = await execTool('opencode', ['session', 'list', '--format', 'json', '-n', '500'], {
      cwd: folder,
      env: { ...env, PWD: folder },
      timeout: SESSION_LIST_TIMEOUT_MS,
      maxBuffer: SESSION_LIST_MAX,
    });
    const sessions: unknown = JSON.parse(stdout);
    if (!Array.isArray(sessions)) return true;
    const found = sessions.find((session) => session?.id === sessionId);
    if (typeof found?.directory !== 'string') return found !== undefined;
    const directory = await realpath(found.directory).catch(() => null);
    return directory === (await realpath(folder));
  } catch {
    return true;
  }
}

/** The options of the newest versions, for a tool whose help can't be read. */
export const USUAL_OPTIONS: ReadonlySet<string> = new Set(['--thinking', '--auto']);

/** Remembers for a while which options a version has; callers share one look at its help. */
export function createRunOptionsProbe(
  readHelp: (tool: InstalledTool) => Promise<string>,
): (tool: InstalledTool) => Promise<ReadonlySet<string>> {
  let probe: { of: string; answer: Promise<ReadonlySet<string>>; foundAt: number } | undefined;
  return async (tool) => {
    const of = `${tool.path} ${await versionOf(tool)}`;
    if (probe?.of !== of || Date.now() - probe.foundAt > PROBE_TTL_MS) {
      const started = { of, answer: readHelp(tool).then(optionsIn, () => USUAL_OPTIONS), foundAt: Infinity };
      started.answer.then(() => {
        started.foundAt = Date.now();
      });
      probe = started;
    }
    return probe.answer;
  };
}

export const opencodeRunOptions = createRunOptionsProbe(opencodeRunHelp);

function optionsIn(help: string): ReadonlySet<string> {
  const options = [...help.matchAll(/(?:^|\s)(--[a-z][\w-]*)/g)].map(([, option]) => option!);
  return options.length > 0 ? new Set(options) : USUAL_OPTIONS;
}

/** What it says to `run --help`, on whichever stream and however it ends. */
export async function opencodeRunHelp(tool: InstalledTool): Promise<string> {
  const answer = await execTool(tool, ['run', '--help'], { timeout: HELP_TIMEOUT_MS }).catch((error: CliFailure) => {
    if (!error.stdout && !error.stderr) throw error;
    return error;
  });
  return `${answer.stdout}\n${answer.stderr}`;
}
