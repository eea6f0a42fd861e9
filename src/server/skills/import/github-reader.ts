import { z } from 'zod';
import type { ServerContext } from '../../core/app';
import { Failure, notFound } from '../../core/failure';
import { GithubAway, type GithubResponse, sendToGithub } from '../../github/client';
import { failureOf, isDenied, isRateLimited } from '../../github/refusals';
import { githubToken } from '../../keys/github';
import { shownPath } from './read-folder';

const repositoryAnswer = z.object({
  full_name: z.string().regex(/^[\w.-]+\/[\w.-]+$/),
  default_branch: z.string(),
  private: z.boolean(),
  owner: z
    .object({ avatar_url: z.string().startsWith('https://') })
    .nullable()
    .catch(null),
  license: z
    .object({ spdx_id: z.string().refine((id) => id !== 'NOASSERTION') })
    .nullable()
    .catch(null),
});
const commitAnswer = z.object({ sha: z.string().regex(/^[0-9a-f]{40,64}$/) });
const treeAnswer = z.object({
  tree: z.array(z.object({ path: z.string(), mode: z.string(), type: z.string(), size: z.number().min(0).default(0) })),
  truncated: z.boolean(),
});

/** How GitHub says that a repository is empty, and that a ref or a tree isn't one. */
const NOT_THERE = [409, 422];

export const encodePath = (path: string) => path.split('/').map(encodeURIComponent).join('/');

/** Null for what isn't there, or is hidden from this token. */
function parse<T>(response: GithubResponse, token: string | undefined, schema: z.ZodType<T>): T | null {
  if (isDenied(response) || NOT_THERE.includes(response.status)) return null;
  if (isRateLimited(response) && !token) {
    throw new GithubAway('GitHub’s rate limit is used up. Connect GitHub in Settings, or try again in an hour.');
  }
  if (response.status !== 200) throw failureOf(response, '');
  const parsed = schema.safeParse(response.body);
  if (!parsed.success) throw new Failure(502, 'GitHub’s answer can’t be read. Try again later.');
  return parsed.data;
}

/** The body of an answer when it has exactly `size` bytes; reading stops as soon as it has more. */
async function bodyOfSize({ body }: Response, size: number): Promise<Buffer | null> {
  const chunks: Uint8Array[] = [];
  let received = 0;
  for await (const chunk of body ?? []) {
    received += chunk.length;
    if (received > size) return null;
    chunks.push(chunk);
  }
  return received === size ? Buffer.concat(chunks) : null;
}

export type GithubReader = Awaited<ReturnType<typeof githubReader>>;

/** A repository to read from: with the workspace's connection where it has one, else as a stranger. */
export async function githubReader(ctx: ServerContext, orgId: string, fullName: string) {
  let token = githubToken(ctx, orgId) ?? undefined;
  const get = (path: string) => sendToGithub(`${ctx.config.githubApi}/repos/${fullName}${path}`, { token });

  let response = await get('');
  if (token && (response.status === 401 || (response.status === 403 && isDenied(response)))) {
    // A public repository needs no token, so one that GitHub refuses must not stand in its way.
    token = undefined;
    const asStranger = await get('');
    if (asStranger.status !== 200)
      throw failureOf(response, `The GitHub connection in Settings may not read ${fullName}.`);
    response = asStranger;
  }
  const repository = parse(response, token, repositoryAnswer);
  if (!repository) {
    throw notFound(
      token
        ? `${fullName} doesn’t exist, or the GitHub connection in Settings doesn’t reach it.`
        : `${fullName} doesn’t exist, or it is private: connect GitHub in Settings to read those.`,
    );
  }

  return {
    repository,
    // A page of one keeps the commit's changed files out of the answer.
    commitOf: async (ref: string) =>
      parse(await get(`/commits/${encodeURIComponent(ref)}?per_page=1`), token, commitAnswer)?.sha,
    treeOf: async (commit: string, folder: string) =>
      parse(
        await get(`/git/trees/${commit}${folder && `:${encodeURIComponent(folder)}`}?recursive=1`),
        token,
        treeAnswer,
      ),

    /** From the raw host, which doesn't count against the API's rate limit. No redirect takes the token elsewhere. */
    async readFile(commit: string, path: string, size: number): Promise<Buffer> {
      const away = () => Promise.reject(new GithubAway());
      const file = await fetch(`${ctx.config.githubRaw}/${fullName}/${commit}/${encodePath(path)}`, {
        headers: { 'User-Agent': 'Nuvra', ...(token && { Authorization: `Bearer ${token}` }) },
        redirect: 'manual',
        signal: AbortSignal.timeout(30_000),
      }).catch(away);
      const bytes = await bodyOfSize(file, size).catch(away);
      if (file.status === 429) throw new GithubAway('GitHub’s rate limit is used up. Try again later.');
      if (file.status !== 200 || !bytes)
        throw new GithubAway(`GitHub didn’t hand out ${shownPath(path)}. Try again later.`);
      return bytes;
    },
  };
}
