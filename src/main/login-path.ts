import { homedir } from 'node:os';
import { delimiter, join } from 'node:path';
import { execCli, extraBinDirs } from './worker/process';

const MARKER = '__PLOVE_PATH__';

const TOOL_FOLDERS = [
  ...extraBinDirs(),
  ...['.bun/bin', '.volta/bin', '.npm-global/bin'].map((folder) => join(homedir(), folder)),
  '/opt/homebrew/bin',
];

/** What a login shell of this person would search for programs; nothing when it doesn't say so within 5 seconds. */
async function shellEntries(): Promise<string[]> {
  const shell = process.env.SHELL || (process.platform === 'darwin' ? '/bin/zsh' : '/bin/sh');
  const print = `printf '%s%s%s' ${MARKER} "$PATH" ${MARKER}`;
  const env = { ...process.env, DISABLE_AUTO_UPDATE: 'true' };
  try {
    const { stdout } = await execCli(shell, ['-ilc', print], { env, timeout: 5000 });
    return stdout.match(new RegExp(`${MARKER}(.*)${MARKER}`))?.[1]?.split(delimiter) ?? [];
  } catch {
    return [];
  }
}

/**
 * Gives this process the search path of the person's login shell and the usual folders of agent tools: an application
 * started from a desktop has neither. Only the agents' tools need the path, so the start doesn't wait for it.
 */
export async function loadLoginShellPath(): Promise<void> {
  if (process.platform === 'win32') return;
  const entries = [...(await shellEntries()), ...(process.env.PATH ?? '').split(delimiter), ...TOOL_FOLDERS];
  process.env.PATH = [...new Set(entries.filter(Boolean))].join(delimiter);
}
