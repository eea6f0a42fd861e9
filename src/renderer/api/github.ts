import type { githubEndpoints } from '../../common/api/github';
import type { hostedEndpoints } from '../../common/api/hosted';
import type { keyEndpoints } from '../../common/api/keys';
import type { GithubStatus } from '../../common/workspaces';
import { client } from './client';
import { workspaceQuery } from './request';

const call = client<typeof keyEndpoints & typeof githubEndpoints & typeof hostedEndpoints>();

export type WorkspaceGithubStatus = GithubStatus;

interface InWorkspace {
  orgId?: string;
}

export const fetchWorkspaceOverview = (options?: InWorkspace) =>
  call('GET /workspace', { query: workspaceQuery(options?.orgId), fallback: 'Failed to load workspace' });

export const fetchWorkspaceGithub = (options?: InWorkspace) =>
  call('GET /workspace/github', {
    query: workspaceQuery(options?.orgId),
    fallback: 'Failed to load GitHub connection',
  });

export const fetchWorkspaceGithubRepos = (options?: InWorkspace) =>
  call('GET /workspace/github/repos', {
    waits: true,
    query: workspaceQuery(options?.orgId),
    fallback: 'Connect GitHub to list repositories',
  }).then(({ repositories }) => repositories ?? []);

export const connectWorkspaceGithubPat = (token: string, options?: InWorkspace) =>
  call('POST /workspace/github', { body: { token, orgId: options?.orgId }, fallback: 'Failed to connect GitHub' });

export const disconnectWorkspaceGithub = (options?: InWorkspace) =>
  call('DELETE /workspace/github', { query: workspaceQuery(options?.orgId), fallback: 'Failed to disconnect GitHub' });

export const disconnectWorkspaceGithubApp = (options?: InWorkspace) =>
  call('DELETE /workspace/github/app', {
    query: workspaceQuery(options?.orgId),
    fallback: 'Failed to disconnect the Nuvra GitHub App',
  });

/** The address where a sign-in outside the app goes on; an answer without one is a failure. */
async function flowUrl(missing: string, request: Promise<{ url: string }>): Promise<string> {
  const { url } = await request;
  if (!url) throw new Error(missing);
  return url;
}

export const startWorkspaceGithubAppInstall = (options?: InWorkspace) =>
  flowUrl(
    'GitHub App install URL missing',
    call('POST /workspace/github/app/install', {
      body: { orgId: options?.orgId },
      fallback: 'Failed to start Nuvra GitHub App install',
    }),
  );

export const startWorkspaceGithubOAuth = (options?: InWorkspace & { returnTo?: string }) =>
  flowUrl(
    'GitHub OAuth URL missing',
    call('POST /workspace/github/oauth/start', {
      body: { orgId: options?.orgId, returnTo: options?.returnTo },
      fallback: 'Failed to start GitHub OAuth',
    }),
  );

export const fetchRepositories = async (body: { authMode?: string; orgId?: string }) =>
  (await call('POST /repositories', { body, failure: 'quiet', fallback: 'Failed to list repositories' })).repositories;

export const fetchAgentBackends = async (orgId?: string) =>
  (await call('GET /agent-backends', { waits: true, query: workspaceQuery(orgId), fallback: 'Failed to load agents' }))
    .backends;
