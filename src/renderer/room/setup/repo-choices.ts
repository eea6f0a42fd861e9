/** The repositories that a new agent can work on, from all places that know some. */

import type { GithubRepository } from '../../../common/api/keys';
import { githubRepoFullName, parseGithubHttpsRepo, repoKey } from '../../../common/github-repo';
import { compareNames } from '../../../common/names';
import {
  fetchRepositories,
  fetchWorkspaceGithub,
  fetchWorkspaceGithubRepos,
  type WorkspaceGithubStatus,
} from '../../api/github';
import { failureText } from '../../lib/resource';

export interface RepoChoice {
  url: string;
  /** "owner/name", or the address of what has no such name. */
  fullName: string;
  /** Null when nobody has said. */
  private: boolean | null;
  defaultBranch: string;
  sources: ('github' | 'cursor')[];
}

export interface RepoChoices {
  /** The workspace's GitHub connection; null when it couldn't be asked for. */
  github: WorkspaceGithubStatus | null;
  repos: RepoChoice[];
  /** Why those of GitHub are missing, unless it just isn't connected. */
  error: string;
}

/** One choice for each repository, however many lists hold it. What GitHub says of it counts. */
export function mergeAgentRepos({
  github,
  cursor,
}: {
  github: readonly GithubRepository[];
  cursor: readonly { url: string }[];
}): RepoChoice[] {
  const choices = new Map<string, RepoChoice>();
  const put = (row: GithubRepository, source: 'github' | 'cursor') => {
    const url = parseGithubHttpsRepo(row.url) ?? row.url.trim();
    if (!url) return;
    const known = source === 'cursor' && choices.get(repoKey(url));
    if (known) {
      if (!known.sources.includes(source)) known.sources.push(source);
      return;
    }
    choices.set(repoKey(url), {
      url,
      fullName: row.fullName || githubRepoFullName(url) || url,
      private: source === 'github' ? Boolean(row.private) : null,
      defaultBranch: row.defaultBranch || 'main',
      sources: [source],
    });
  };
  for (const row of github) put(row, 'github');
  for (const { url } of cursor) put({ url }, 'cursor');
  return [...choices.values()].sort((a, b) => compareNames(a.fullName, b.fullName));
}

export function filterAgentRepos(repos: readonly RepoChoice[], query: string): readonly RepoChoice[] {
  // An address may be pasted with ".git" or a last "/".
  const text = repoKey(query);
  if (!text) return repos;
  return repos.filter(({ fullName, url }) => fullName.toLowerCase().includes(text) || url.toLowerCase().includes(text));
}

/** Asks all places at once. One that fails has nothing to add. */
export async function loadAgentRepoChoices({ orgId }: { orgId?: string }): Promise<RepoChoices> {
  const workspace = { orgId: orgId || undefined };
  let error = '';
  const [github, githubRepos, cursorRepos] = await Promise.all([
    fetchWorkspaceGithub(workspace).catch(() => null),
    fetchWorkspaceGithubRepos(workspace).catch((failure) => {
      error = failureText(failure);
      return [];
    }),
    fetchRepositories({ authMode: 'server', ...workspace }).catch(() => []),
  ]);
  return {
    github,
    repos: mergeAgentRepos({ github: githubRepos, cursor: cursorRepos }),
    error: github?.connected === false ? '' : error,
  };
}

/** From here on a menu is searched and no longer scrolled. */
const MANY_REPOS = 12;
export const areManyRepos = (repos: readonly unknown[] | null | undefined): boolean =>
  (repos?.length ?? 0) > MANY_REPOS;

/** The workspace's repositories as choices of the search. */
export const asRepoChoices = (repos: readonly GithubRepository[]): RepoChoice[] =>
  mergeAgentRepos({ github: repos, cursor: [] });

/** The address of a choice as the workspace's repositories have it. */
export const listedUrl = (repos: readonly GithubRepository[], { url }: RepoChoice): string =>
  repos.find((each) => repoKey(each.url) === repoKey(url))?.url ?? url;
