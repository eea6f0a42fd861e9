import type { AgentBackendOption, GithubStatus, ProviderKey } from '../../common/workspaces';
import { type ApiRequest, apiJson, workspaceQs } from './request';

export type WorkspaceGithubStatus = GithubStatus;

export interface WorkspaceOverview {
  github: WorkspaceGithubStatus;
  keys: ProviderKey[];
}

export interface GithubRepository {
  url: string;
  fullName?: string;
  private?: boolean;
  defaultBranch?: string;
}

interface InWorkspace {
  orgId?: string;
}

export const fetchWorkspaceOverview = (options?: InWorkspace) =>
  apiJson<WorkspaceOverview>(`/workspace${workspaceQs(options?.orgId)}`, { fallback: 'Failed to load workspace' });

export const fetchWorkspaceGithub = (options?: InWorkspace) =>
  apiJson<WorkspaceGithubStatus>(`/workspace/github${workspaceQs(options?.orgId)}`, {
    fallback: 'Failed to load GitHub connection',
  });

export const fetchWorkspaceGithubRepos = async (options?: InWorkspace) =>
  (
    await apiJson<{ repositories?: GithubRepository[] }>(`/workspace/github/repos${workspaceQs(options?.orgId)}`, {
      fallback: 'Connect GitHub to list repositories',
    })
  ).repositories ?? [];

export const connectWorkspaceGithubPat = (token: string, options?: InWorkspace) =>
  apiJson<WorkspaceGithubStatus>('/workspace/github', {
    method: 'POST',
    body: { token, orgId: options?.orgId },
    fallback: 'Failed to connect GitHub',
  });

export const disconnectWorkspaceGithub = (options?: InWorkspace) =>
  apiJson<WorkspaceGithubStatus>(`/workspace/github${workspaceQs(options?.orgId)}`, {
    method: 'DELETE',
    fallback: 'Failed to disconnect GitHub',
  });

export const disconnectWorkspaceGithubApp = (options?: InWorkspace) =>
  apiJson<WorkspaceGithubStatus>(`/workspace/github/app${workspaceQs(options?.orgId)}`, {
    method: 'DELETE',
    fallback: 'Failed to disconnect the Nuvra GitHub App',
  });

/** The address where a sign-in outside the app goes on; an answer without one is a failure. */
async function startFlow(path: string, missing: string, request: ApiRequest): Promise<string> {
  const { url } = await apiJson<{ url?: string }>(path, { method: 'POST', ...request });
  if (!url) throw new Error(missing);
  return url;
}

export const startWorkspaceGithubAppInstall = (options?: InWorkspace) =>
  startFlow('/workspace/github/app/install', 'GitHub App install URL missing', {
    body: { orgId: options?.orgId },
    fallback: 'Failed to start Nuvra GitHub App install',
  });

export const startWorkspaceGithubOAuth = (options?: InWorkspace & { returnTo?: string }) =>
  startFlow('/workspace/github/oauth/start', 'GitHub OAuth URL missing', {
    body: { orgId: options?.orgId, returnTo: options?.returnTo },
    fallback: 'Failed to start GitHub OAuth',
  });

export const fetchRepositories = async (options: { authMode?: string; orgId?: string }) =>
  (
    await apiJson<{ repositories: { url: string }[] }>('/repositories', {
      method: 'POST',
      body: options,
      failure: 'quiet',
      fallback: 'Failed to list repositories',
    })
  ).repositories;

export const fetchAgentBackends = async (orgId?: string) =>
  (
    await apiJson<{ backends: AgentBackendOption[] }>(`/agent-backends${workspaceQs(orgId)}`, {
      fallback: 'Failed to load agents',
    })
  ).backends;
