/*
 * Lists repositories for a workspace from two outside services, GitHub and Cursor. Both functions
 * first look up a stored credential, send it through `checkOutside`, and parse the answer with a
 * zod schema before using it. A missing credential is a conflict for GitHub but an empty list for
 * Cursor.
 */
import { z } from 'zod';
import type { ServerContext } from '../core/app';
import { conflict } from '../core/failure';
import type { Workspace } from '../workspaces/workspace-of';
import { githubToken } from './github';
import { checkOutside } from './outside-check';
import { keyForRun } from './provider-keys';

const CURSOR_API = 'https://api.cursor.com/v0';
const PAGE = 100;
const MAX_PAGES = 10;

const githubRepos = z.array(
  z.object({ html_url: z.string(), full_name: z.string(), private: z.boolean(), default_branch: z.string() }),
);

/** The repositories that the workspace's GitHub connection reaches, last pushed first. */
export async function githubRepositories(ctx: ServerContext, { id }: Workspace) {
  const token = githubToken(ctx, id);
  if (!token) throw conflict('Connect GitHub to list repositories', 'github_not_connected');
  const repositories = [];
  // Pages are asked for one after the other, which keeps the order of the answers. The loop ends
  // after 10 pages of 100, so the list holds at most 1000 repositories.
  for (let page = 1; page <= MAX_PAGES; page++) {
    const answer = githubRepos.safeParse(
      await checkOutside('GitHub', `${ctx.config.githubApi}/user/repos?sort=pushed&per_page=${PAGE}&page=${page}`, {
        Authorization: `Bearer ${token}`,
      }),
    );
    // `checkOutside` gives null for a body that isn't JSON, and the schema turns that down here
    // too.
    if (!answer.success) throw conflict('GitHub gave no proper list of repositories. Try again later.');
    repositories.push(
      ...answer.data.map((repo) => ({
        url: repo.html_url,
        fullName: repo.full_name,
        private: repo.private,
        defaultBranch: repo.default_branch,
      })),
    );
    // A page that isn't full is the last one: 250 repositories take three requests (100, 100, 50),
    // while exactly 200 take a third that comes back empty.
    if (answer.data.length < PAGE) break;
  }
  return repositories;
}

const cursorRepos = z.object({ repositories: z.array(z.object({ repository: z.string() })) });

/** The repositories that the Cursor account of the workspace knows. */
export async function cursorRepositories(ctx: ServerContext, person: { id: string }, { id }: Workspace) {
  const key = keyForRun(ctx, person.id, id, 'cursor');
  // Most workspaces have no such key, and every form for an agent asks.
  if (!key) return [];
  const answer = cursorRepos.safeParse(
    await checkOutside('Cursor', `${CURSOR_API}/repositories`, { Authorization: `Bearer ${key}` }),
  );
  if (!answer.success) throw conflict('Cursor gave no proper list of repositories. Try again later.');
  return answer.data.repositories.map(({ repository }) => ({ url: repository }));
}
