import { versionOf } from '../agent-tools';
import { asRecord, asText } from '../events/json';
import { createJsonLines } from '../json-lines';
import { killCli, spawnCli, whenEnded } from '../process';
import { withSearchPath } from '../search-path';
import type { InstalledTool } from '../tool-process';

const TIMEOUT_MS = 60_000;

/** The person's settings, or those of a project that they trust, may have turned all hooks off. */
export const HOOKS_ON = 'features.hooks=true';

/** What each version of each copy has answered for a hook. The check's command is the same for all runs. */
const known = new Map<string, string>();

/**
 * The setting that has Codex trust our own check and nothing else. Its option to trust without asking would also let the
 * hooks run that came with a repository, and which nobody has looked at.
 */
export async function codexHookTrust(tool: InstalledTool, hooks: string, env: NodeJS.ProcessEnv): Promise<string> {
  const key = [tool.path, await versionOf(tool), hooks].join('\n');
  const setting = known.get(key) ?? (await askForTrust(tool, hooks, env));
  known.set(key, setting);
  return setting;
}

/** Codex knows a hook by a hash of its own making, which only its app server tells. */
function askForTrust(tool: InstalledTool, hooks: string, env: NodeJS.ProcessEnv): Promise<string> {
  return new Promise((resolve, reject) => {
    const child = spawnCli(tool.path, ['app-server', '-c', hooks, '-c', HOOKS_ON], {
      env: withSearchPath(env),
      stdio: ['pipe', 'pipe', 'ignore'],
    });
    const fail = () => reject(new Error('Codex didn’t take the check that asks for approval, so it was not started.'));
    const timer = setTimeout(killCli, TIMEOUT_MS, child);
    const send = (message: object) => child.stdin?.write(`${JSON.stringify(message)}\n`);
    const lines = createJsonLines((value) => {
      const answer = asRecord(value);
      if (answer?.id === 1) {
        send({ method: 'initialized' });
        send({ id: 2, method: 'hooks/list', params: { cwds: [] } });
      } else if (answer?.id === 2) {
        const setting = trustSetting(answer.result);
        if (setting) resolve(setting);
        killCli(child);
      }
    });
    child.stdout?.on('data', (chunk: Buffer) => lines.push(chunk));
    child.stdin?.on('error', () => {});
    child.once('error', fail);
    whenEnded(child, () => {
      clearTimeout(timer);
      fail();
    });
    send({ id: 1, method: 'initialize', params: { clientInfo: { name: 'nuvra', title: 'Nuvra', version: '1' } } });
  });
}

function trustSetting(result: unknown): string | undefined {
  const folders = asRecord(result)?.data;
  const hooks = (Array.isArray(folders) ? folders : []).flatMap((folder) => asRecord(folder)?.hooks ?? []);
  const ours = hooks.map(asRecord).filter((hook) => hook?.source === 'sessionFlags' && asText(hook.currentHash));
  if (ours.length === 0) return undefined;
  const entries = ours.map(
    (hook) => `${JSON.stringify(hook!.key)}={trusted_hash=${JSON.stringify(hook!.currentHash)}}`,
  );
  return `hooks.state={${entries.join(', ')}}`;
}
