import type { WorkspaceEntry, WorkspaceFile, WorkspaceGitSnapshot, WorkspaceSearchMatch } from '../../common/worker';
import { type ApiRequest, apiJson, query, segment } from './request';

export type WorkspaceGit = WorkspaceGitSnapshot & { prUrl?: string };

export interface SandboxAuthStatus {
  mode: 'subscription' | 'api_key';
  loggedIn: boolean;
  loginCommand: string;
  resumeCommand?: string;
  method?: string;
}

const read = <T>(roomId: string, agentId: string, place: string, fallback: string, request?: ApiRequest) =>
  apiJson<T>(`/rooms/${segment(roomId)}/agents/${segment(agentId)}/${place}`, { fallback, ...request });

const list = <T>(value: unknown): T[] => (Array.isArray(value) ? value : []);

/** The path is sent for the top folder too, as an empty text. */
export const fetchWorkspaceFiles = async (roomId: string, agentId: string, path: string) =>
  list<WorkspaceEntry>(
    (
      await read<{ entries: unknown }>(
        roomId,
        agentId,
        `workspace/files?path=${encodeURIComponent(path)}`,
        'Failed to list files',
      )
    ).entries,
  );

export const fetchWorkspaceFile = (roomId: string, agentId: string, path: string) =>
  read<WorkspaceFile>(roomId, agentId, `workspace/file${query({ path })}`, 'Failed to read file');

export const searchWorkspaceFiles = async (roomId: string, agentId: string, text: string) =>
  list<WorkspaceSearchMatch>(
    (
      await read<{ matches: unknown }>(
        roomId,
        agentId,
        `workspace/search?q=${encodeURIComponent(text)}`,
        'Failed to search files',
      )
    ).matches,
  );

export const fetchWorkspaceGit = (roomId: string, agentId: string, options?: { fresh?: boolean }) =>
  read<WorkspaceGit>(
    roomId,
    agentId,
    `workspace/git${query({ fresh: options?.fresh ? 1 : null })}`,
    'Failed to read git state',
  );

export const fetchWorkspaceCommitDiff = (roomId: string, agentId: string, sha: string) =>
  read<{ diff: string; truncated: boolean }>(
    roomId,
    agentId,
    `workspace/git/show${query({ sha })}`,
    'Failed to read commit',
  );

export const fetchSandboxAuth = (roomId: string, agentId: string) =>
  read<SandboxAuthStatus>(roomId, agentId, 'sandbox/auth', 'Failed to check sign-in');

export const syncSandboxTerminal = (roomId: string, agentId: string) =>
  read<{ imported: number }>(roomId, agentId, 'sandbox/terminal-sync', 'Failed to sync the terminal', {
    method: 'POST',
  });

/** Each action answers the state after it. */
const act = (roomId: string, agentId: string, action: string, body: object = {}) =>
  read<WorkspaceGit>(roomId, agentId, `workspace/git/${action}`, 'Git failed', { method: 'POST', body });

export const commitWorkspaceGit = (roomId: string, agentId: string, message: string, mode: 'all' | 'staged' = 'all') =>
  act(roomId, agentId, 'commit', { message, mode });
export const pushWorkspaceGit = (roomId: string, agentId: string) => act(roomId, agentId, 'push');
export const checkoutWorkspaceGit = (roomId: string, agentId: string, branch: string) =>
  act(roomId, agentId, 'checkout', { branch });
export const createWorkspaceGitBranch = (roomId: string, agentId: string, branch: string) =>
  act(roomId, agentId, 'branch', { branch });
export const discardWorkspaceGit = (roomId: string, agentId: string, path = '') =>
  act(roomId, agentId, 'discard', { path });
export const stageWorkspaceGit = (roomId: string, agentId: string, paths: string[]) =>
  act(roomId, agentId, 'stage', { paths });
export const unstageWorkspaceGit = (roomId: string, agentId: string, paths: string[]) =>
  act(roomId, agentId, 'unstage', { paths });
export const fetchWorkspaceGitRemote = (roomId: string, agentId: string) => act(roomId, agentId, 'fetch');
export const pullWorkspaceGit = (roomId: string, agentId: string) => act(roomId, agentId, 'pull');
export const syncWorkspaceGit = (roomId: string, agentId: string) => act(roomId, agentId, 'sync');
export const abortWorkspaceGit = (roomId: string, agentId: string) => act(roomId, agentId, 'abort');
export const continueWorkspaceGit = (roomId: string, agentId: string) => act(roomId, agentId, 'continue');
export const stashWorkspaceGit = (roomId: string, agentId: string, op: 'push' | 'pop') =>
  act(roomId, agentId, 'stash', { op });
export const openWorkspacePullRequest = (roomId: string, agentId: string, title: string, body: string) =>
  act(roomId, agentId, 'pr', { title, body });
