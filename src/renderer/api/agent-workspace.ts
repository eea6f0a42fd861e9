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

/** The calls that reach into one place of an agent: its working folder, or the sandbox that it runs in. */
const callsTo =
  (place: 'workspace' | 'sandbox') =>
  <T>(roomId: string, agentId: string, path: string, fallback: string, request?: ApiRequest) =>
    apiJson<T>(`/rooms/${segment(roomId)}/agents/${segment(agentId)}/${place}/${path}`, { fallback, ...request });
const fetchWorkspace = callsTo('workspace');
const fetchSandbox = callsTo('sandbox');

const list = <T>(value: unknown): T[] => (Array.isArray(value) ? value : []);

/** The path is sent for the top folder too, as an empty text. */
export const fetchWorkspaceFiles = async (roomId: string, agentId: string, path: string) =>
  list<WorkspaceEntry>(
    (
      await fetchWorkspace<{ entries: unknown }>(
        roomId,
        agentId,
        `files?path=${encodeURIComponent(path)}`,
        'Failed to list files',
      )
    ).entries,
  );

export const fetchWorkspaceFile = (roomId: string, agentId: string, path: string) =>
  fetchWorkspace<WorkspaceFile>(roomId, agentId, `file${query({ path })}`, 'Failed to read file');

export const searchWorkspaceFiles = async (roomId: string, agentId: string, text: string) =>
  list<WorkspaceSearchMatch>(
    (
      await fetchWorkspace<{ matches: unknown }>(
        roomId,
        agentId,
        `search?q=${encodeURIComponent(text)}`,
        'Failed to search files',
      )
    ).matches,
  );

export const fetchWorkspaceGit = (roomId: string, agentId: string, options?: { fresh?: boolean }) =>
  fetchWorkspace<WorkspaceGit>(
    roomId,
    agentId,
    `git${query({ fresh: options?.fresh ? 1 : null })}`,
    'Failed to read git state',
  );

export const fetchWorkspaceCommitDiff = (roomId: string, agentId: string, sha: string) =>
  fetchWorkspace<{ diff: string; truncated: boolean }>(
    roomId,
    agentId,
    `git/show${query({ sha })}`,
    'Failed to read commit',
  );

export const fetchSandboxAuth = (roomId: string, agentId: string) =>
  fetchSandbox<SandboxAuthStatus>(roomId, agentId, 'auth', 'Failed to check sign-in');

export const syncSandboxTerminal = (roomId: string, agentId: string) =>
  fetchSandbox<{ imported: number }>(roomId, agentId, 'terminal-sync', 'Failed to sync the terminal', {
    method: 'POST',
  });

/** Each action answers the state after it. */
const workspaceGitAction = (roomId: string, agentId: string, action: string, body: object = {}) =>
  fetchWorkspace<WorkspaceGit>(roomId, agentId, `git/${action}`, 'Git failed', { method: 'POST', body });

export const commitWorkspaceGit = (roomId: string, agentId: string, message: string, mode: 'all' | 'staged' = 'all') =>
  workspaceGitAction(roomId, agentId, 'commit', { message, mode });
export const pushWorkspaceGit = (roomId: string, agentId: string) => workspaceGitAction(roomId, agentId, 'push');
export const checkoutWorkspaceGit = (roomId: string, agentId: string, branch: string) =>
  workspaceGitAction(roomId, agentId, 'checkout', { branch });
export const createWorkspaceGitBranch = (roomId: string, agentId: string, branch: string) =>
  workspaceGitAction(roomId, agentId, 'branch', { branch });
export const discardWorkspaceGit = (roomId: string, agentId: string, path = '') =>
  workspaceGitAction(roomId, agentId, 'discard', { path });
export const stageWorkspaceGit = (roomId: string, agentId: string, paths: string[]) =>
  workspaceGitAction(roomId, agentId, 'stage', { paths });
export const unstageWorkspaceGit = (roomId: string, agentId: string, paths: string[]) =>
  workspaceGitAction(roomId, agentId, 'unstage', { paths });
export const fetchWorkspaceGitRemote = (roomId: string, agentId: string) =>
  workspaceGitAction(roomId, agentId, 'fetch');
export const pullWorkspaceGit = (roomId: string, agentId: string) => workspaceGitAction(roomId, agentId, 'pull');
export const syncWorkspaceGit = (roomId: string, agentId: string) => workspaceGitAction(roomId, agentId, 'sync');
export const abortWorkspaceGit = (roomId: string, agentId: string) => workspaceGitAction(roomId, agentId, 'abort');
export const continueWorkspaceGit = (roomId: string, agentId: string) =>
  workspaceGitAction(roomId, agentId, 'continue');
export const stashWorkspaceGit = (roomId: string, agentId: string, op: 'push' | 'pop') =>
  workspaceGitAction(roomId, agentId, 'stash', { op });
export const openWorkspacePullRequest = (roomId: string, agentId: string, title: string, body: string) =>
  workspaceGitAction(roomId, agentId, 'pr', { title, body });
