import { z } from 'zod';
import type { ServerContext } from '../core/app';
import { badInput, conflict, Failure } from '../core/failure';
import { githubToken } from '../keys/github';
import { GithubDenied, type GithubResponse, githubRequest } from './client';
import { readCache } from './read-cache';
import { failureOf, isDenied } from './refusals';
import { notifyOfRefusedToken } from './refused-token';

const PAGE = 100;
/** No list is followed further. */
const MAX_ITEMS = 3000;

/**
 * People with several accounts call the host "github.com-work" in SSH's settings; behind a firewall it has another port.
 * Machines leave out the name before an "@", which may have a password with it.
 */
const ADDRESS =
  /^(?:https:\/\/(?:[^/@]*@)?github\.com|(?:ssh:\/\/(?:git@)?|git@)(?:github\.com(?:-[\w.-]+)?|ssh\.github\.com:443))[/:](\w[\w.-]*\/(?!\.+(?:git)?\/*$)[\w.-]+?)(?:\.git)?\/*$/i;

/** Owner and name of a repository on GitHub, from any address that git takes; null for another host's. */
export const repositoryOnGithub = (url: string): string | null => ADDRESS.exec(url.trim())?.[1] ?? null;

const headCommit = z.object({ object: z.object({ sha: z.string() }) }).transform(({ object }) => object.sha);
const changedFiles = z.object({ files: z.array(z.object({ filename: z.string() })) });
/** GitHub names no more in one comparison. */
const MAX_COMPARED = 300;
const permission = z.object({ permission: z.string() });
const newCommits = z.object({
  commits: z.array(z.object({ commit: z.object({ message: z.string() }) }).transform(({ commit }) => commit.message)),
});

export type GithubRepository = ReturnType<typeof githubRepository>;

/**
 * One repository as one token sees it. Paths count from the repository's own; refusals are sentences. With an `orgId` the
 * token is that workspace's own.
 */
export function githubRepository(ctx: ServerContext, token: string, fullName: string, orgId?: string) {
  const { githubApi } = ctx.config;
  const get = (path: string, options?: { fresh: boolean }) =>
    readCache(ctx).get(token, `${githubApi}/repos/${fullName}${path}`, options);

  function parse<T>(response: GithubResponse, schema: z.ZodType<T>): T {
    if (response.status === 401 && orgId) notifyOfRefusedToken(ctx, orgId, token);
    if (response.status >= 300) {
      throw failureOf(response, `The GitHub connection doesn’t reach ${fullName}, or may not do that there.`);
    }
    const parsed = schema.safeParse(response.body);
    if (!parsed.success) throw new Failure(502, 'GitHub’s answer can’t be read. Try again later.');
    return parsed.data;
  }

  /** The token goes along, so a link is followed only within the API. */
  function nextPage({ headers }: GithubResponse): string | undefined {
    const url = /<([^>]+)>;\s*rel="next"/.exec(headers.get('link') ?? '')?.[1];
    return url?.startsWith(`${githubApi}/`) ? url : undefined;
  }

  /** The items of a first page and of those that follow it. */
  async function pagesFrom<T>(first: GithubResponse, page: z.ZodType<T[]>, max: number): Promise<T[]> {
    const items = parse(first, page);
    for (let url = nextPage(first); url && items.length < max; ) {
      const response = await readCache(ctx).get(token, url);
      const more = parse(response, page);
      items.push(...more);
      url = more.length > 0 ? nextPage(response) : undefined;
    }
    return items.slice(0, max);
  }

  /** What GitHub says right now; null where there is no such thing. */
  async function ifThere<T>(path: string, schema: z.ZodType<T>): Promise<T | null> {
    const response = await get(path, { fresh: true });
    return isDenied(response) ? null : parse(response, schema);
  }

  /** The commit that a branch ends with right now; null where there is no such branch. */
  const headOf = (branch: string) =>
    ifThere(`/git/ref/heads/${branch.split('/').map(encodeURIComponent).join('/')}`, headCommit);
  const hasBranch = async (branch: string) => (await headOf(branch)) !== null;

  /** What `head` has and `base` lacks. */
  const compare = <T>(base: string, head: string, schema: z.ZodType<T>) =>
    ifThere(`/compare/${[base, head].map(encodeURIComponent).join('...')}`, schema);

  return {
    fullName,
    parse,
    read: async <T>(path: string, schema: z.ZodType<T>, options?: { fresh: boolean }) =>
      parse(await get(path, options), schema),
    list: async <T>(path: string, page: z.ZodType<T[]>, max = MAX_ITEMS) =>
      pagesFrom(await get(`${path}?per_page=${PAGE}`), page, max),

    /** Null for a list that the token may not read. */
    async listIfAllowed<T>(path: string, page: z.ZodType<T[]>): Promise<T[] | null> {
      const first = await get(`${path}?per_page=${PAGE}`);
      return isDenied(first) ? null : pagesFrom(first, page, MAX_ITEMS);
    },

    /** A request that changes something. What its status means is for the caller to say. */
    send: (method: 'POST' | 'PUT' | 'PATCH', path: string, body: object) =>
      githubRequest(ctx, token, method, `/repos/${fullName}${path}`, body).finally(() => readCache(ctx).expire()),

    /** A token that was revoked reaches nothing. */
    async isReached(): Promise<boolean> {
      const response = await get('');
      return response.status === 200;
    },
    headOf,
    hasBranch,

    /**
     * Whether this account may push here. GitHub doesn't say that to every token: then it isn't known to. That GitHub can't be
     * asked right now is a failure, and no answer.
     */
    async mayWrite(login: string): Promise<boolean> {
      const response = await get(`/collaborators/${encodeURIComponent(login)}/permission`);
      return !isDenied(response) && ['admin', 'write'].includes(parse(response, permission).permission);
    },

    /** Whether a branch or commit has another commit with all that came before it. */
    contains: async (base: string, commit: string) => (await compare(base, commit, newCommits))?.commits.length === 0,

    /** The messages of the commits that `head` has and `base` lacks, oldest first. None where GitHub can't tell. */
    messagesBetween: async (base: string, head: string) => (await compare(base, head, newCommits))?.commits ?? [],

    /** The files that `head` has changed since it parted from `base`; null where GitHub can't tell all. */
    async filesChanged(base: string, head: string): Promise<Set<string> | null> {
      const { files } = (await compare(base, head, changedFiles)) ?? {};
      return files && files.length < MAX_COMPARED ? new Set(files.map(({ filename }) => filename)) : null;
    },

    defaultBranch: async () => parse(await get(''), z.object({ default_branch: z.string() })).default_branch,

    /** Refuses unless the token reaches the repository, and `branch` in it, right now. */
    async requireReached(branch?: string): Promise<void> {
      if (branch && (await hasBranch(branch))) return;
      parse(await get('', { fresh: true }), z.unknown());
      if (branch) throw badInput(`${fullName} has no branch “${branch}”.`);
    },
  };
}

/** A repository through the workspace's connection. Fails with a sentence without one. */
export function workspaceRepository(ctx: ServerContext, orgId: string, repoUrl: string): GithubRepository {
  const fullName = repositoryOnGithub(repoUrl);
  if (!fullName) throw conflict('That repository isn’t on GitHub.');
  const token = githubToken(ctx, orgId);
  if (!token) throw new GithubDenied('Connect GitHub in the workspace’s settings first.');
  return githubRepository(ctx, token, fullName, orgId);
}
