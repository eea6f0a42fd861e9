import { existsSync } from 'node:fs';
import { realpath } from 'node:fs/promises';
import { homedir, tmpdir } from 'node:os';
import { join, resolve, sep } from 'node:path';
import type { AgentBackendKind } from '../../common/agent-tools';
import { OPEN_FOLDER } from '../../common/app-name';
import type { GateFolders, RunGate } from '../../common/worker';
import type { LocalGate } from './backend';
import { claudeFolder, getConfigDir, userDataFolder } from './config-dir';
import { execCli } from './process';
import { RUN_FOLDER_PREFIX } from './run-folders';

/** The folders that only whoever starts a worker knows of. */
export type ExtraFolders = Partial<GateFolders>;

/** The private folders of the app and the worker of this process's user. */
export const userPrivateFolders = () => [
  resolve(userDataFolder(process.env)),
  join(homedir(), OPEN_FOLDER),
  getConfigDir(),
];

/** Claude Code names a project's folders after its path; a long name is cut and gets a hash. */
function claudeProjectName(folder: string): string {
  const name = folder.replace(/[^a-zA-Z0-9]/g, '-');
  return name.length > 200 ? `${name.slice(0, 200)}*` : name;
}

function claudeFolders(projects: string[], env: NodeJS.ProcessEnv): string[] {
  const claude = claudeFolder(env);
  const temporary = [env.CLAUDE_CODE_TMPDIR || tmpdir(), '/tmp'].map((top) =>
    join(top, `claude-${process.getuid?.() ?? 0}`),
  );
  const perProject = [join(claude, 'projects'), ...temporary];
  return [
    join(claude, 'plans'),
    join(claude, 'skills'),
    ...perProject.flatMap((top) => projects.map((project) => join(top, claudeProjectName(project)))),
  ];
}

/** Where each tool puts plans, skills and long outputs, which it then reads back. */
const TOOL_FOLDERS: Record<AgentBackendKind, (projects: string[], env: NodeJS.ProcessEnv) => string[]> = {
  cursor: () => [],
  'claude-code': claudeFolders,
  codex: () => [],
  opencode: (_, env) => [join(env.XDG_DATA_HOME || join(homedir(), '.local', 'share'), 'opencode', 'tool-output')],
};

/** File tools are judged by their real paths and commands by their words, so a folder is listed both ways. */
async function withRealPaths(folders: string[]): Promise<string[]> {
  const real = await Promise.all(folders.map((folder) => realpath(folder).catch(() => folder)));
  return [...new Set([...real, ...folders])];
}

const repositoryTop = (cwd: string) =>
  execCli('git', ['rev-parse', '--show-toplevel'], { cwd, timeout: 10_000 }).then(
    ({ stdout }) => stdout.trim() || cwd,
    () => cwd,
  );

const SECRET_FILES = ['secret.key', 'server.db*', 'auth*', 'new-password.txt'];

/** A run's gate with the folders of this machine that it judges paths by. */
export async function withFolders(
  gate: RunGate,
  cwd: string,
  env: NodeJS.ProcessEnv,
  extra: ExtraFolders = {},
): Promise<LocalGate> {
  const { url, token, serverFolder, coversServers } = gate;
  const project = await withRealPaths([await repositoryTop(cwd), cwd]);
  const own = await withRealPaths([
    ...project,
    ...(extra.own ?? []),
    ...Object.values(TOOL_FOLDERS).flatMap((folders) => folders(project, env)),
  ]);
  const privateFolders = [
    ...(await withRealPaths([
      ...userPrivateFolders(),
      ...(extra.private ?? []),
      ...(serverFolder && existsSync(serverFolder) ? [serverFolder] : []),
    ])),
    ...(await withRealPaths([tmpdir()])).map((top) => join(top, `${RUN_FOLDER_PREFIX}*`)),
  ];
  // A rule against reading knows no exceptions, and a hosted agent works inside the server's folder.
  const unreadable = privateFolders.flatMap((folder) =>
    (own.some((each) => each.startsWith(folder + sep)) ? SECRET_FILES : ['**']).map((name) => join(folder, name)),
  );
  return { url, token, ...(coversServers && { coversServers }), folders: { own, private: privateFolders }, unreadable };
}
