import { constants } from 'node:fs';
import { access, stat } from 'node:fs/promises';
import { homedir } from 'node:os';
import { delimiter, join } from 'node:path';
import { AGENT_TOOLS } from '../../common/agent-tools';
import type { AgentToolInfo } from '../../common/worker';
import { type CliFailure, execCli, extraBinDirs, noColorEnv } from './process';

const PROBE_TIMEOUT_MS = 15_000;

/** Which agent tools are installed here. Never fails. */
export function detectAgentTools(): Promise<AgentToolInfo[]> {
  return Promise.all(
    Object.values(AGENT_TOOLS).map(async ({ id, name: label, versionCommands }) => {
      for (const [command, ...args] of versionCommands) {
        const version = await versionOf(command, args);
        if (version === null) continue;
        const path = await findOnPath(command);
        return { id, label, installed: true, version, ...(path && { path: displayPath(path) }) };
      }
      return { id, label, installed: false };
    }),
  );
}

/** The version a tool prints; "installed" when it runs but won't say, null when there is no such program. */
async function versionOf(command: string, args: string[]): Promise<string | null> {
  try {
    const { stdout } = await execCli(command, args, { timeout: PROBE_TIMEOUT_MS, env: noColorEnv() });
    return stdout.trim().split(/\r?\n/)[0] || 'installed';
  } catch (error) {
    return (error as CliFailure).code === 'ENOENT' ? null : 'installed';
  }
}

async function findOnPath(command: string): Promise<string | null> {
  const windows = process.platform === 'win32';
  const folders = new Set([...extraBinDirs(), ...(process.env.PATH ?? '').split(delimiter).filter(Boolean)]);
  for (const folder of folders) {
    for (const extension of windows ? ['.exe', '.cmd', '.bat', ''] : ['']) {
      const path = join(folder, command + extension);
      const isProgram = await stat(path)
        .then((found) => found.isFile() && (windows || access(path, constants.X_OK).then(() => true)))
        .catch(() => false);
      if (isProgram) return path;
    }
  }
  return null;
}

/** The path with the home folder shown as "~". */
export function displayPath(path: string): string {
  const home = homedir();
  if (path === home) return '~';
  return path.startsWith(`${home}/`) || path.startsWith(`${home}\\`) ? `~${path.slice(home.length)}` : path;
}
