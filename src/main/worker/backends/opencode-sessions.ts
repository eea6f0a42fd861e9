import { realpath } from 'node:fs/promises';
import { agentRunEnv, execCli, killCli, spawnUserCli, whenEnded } from '../process';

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
    const { stdout } = await execCli('opencode', ['session', 'list', '--format', 'json', '-n', '500'], {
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

/** Remembers for a while whether the installed OpenCode can run standalone; callers share one look at its help. */
export function createOpencodeStandaloneProbe(readHelp: () => Promise<string>): () => Promise<boolean> {
  let probe: { answer: Promise<boolean>; foundAt: number } | undefined;
  return () => {
    if (!probe || Date.now() - probe.foundAt > PROBE_TTL_MS) {
      const started = { answer: readHelp().then(opencodeHelpHasStandalone, () => false), foundAt: Infinity };
      started.answer.then(() => {
        started.foundAt = Date.now();
      });
      probe = started;
    }
    return probe.answer;
  };
}

export const opencodeSupportsStandalone = createOpencodeStandaloneProbe(opencodeRunHelp);

function opencodeHelpHasStandalone(help: string): boolean {
  return /(^|\s)--standalone(?!\w)/.test(help);
}

export function opencodeRunHelp(): Promise<string> {
  return new Promise((resolve, reject) => {
    const child = spawnUserCli('opencode', ['run', '--help'], { env: agentRunEnv() });
    let text = '';
    const timer = setTimeout(() => {
      killCli(child);
      reject(new Error('opencode run --help timed out'));
    }, HELP_TIMEOUT_MS);
    for (const stream of [child.stdout, child.stderr]) {
      stream?.setEncoding('utf8').on('data', (chunk: string) => {
        text += chunk;
      });
    }
    child.once('error', (error) => {
      clearTimeout(timer);
      reject(error);
    });
    whenEnded(child, () => {
      clearTimeout(timer);
      resolve(text);
    });
  });
}
