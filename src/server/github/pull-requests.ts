import { z } from 'zod';
import type { MergeMethod, MergeResult } from '../../common/pull-requests';
import { cut } from '../../common/shorten';
import type { ServerContext } from '../core/app';
import { conflict } from '../core/failure';
import { githubToken } from '../keys/github';
import { type PullOwner, saveOpenedPull } from './opened-pulls';
import { readPullRequest } from './read-pull-request';
import { failureOf, isDenied, reasonOf } from './refusals';
import { type GithubRepository, githubRepository, repositoryOnGithub } from './repository';

export interface NewPullRequest {
  /** The branch with the work, already pushed, and the one that it goes into. */
  head: string;
  base: string;
  title: string;
  body: string;
  owner: PullOwner;
}

/** GitHub refuses longer ones. */
const MAX_TITLE = 256;
const MAX_BODY = 65_000;

const pullRequest = z.object({
  html_url: z.string().startsWith('https://'),
  title: z.string(),
  base: z.object({ ref: z.string() }),
});
const pullText = z.object({ body: z.string().nullish() });
/** GitHub's own form has other line ends. */
const textOf = ({ body }: z.infer<typeof pullText>) => (body ?? '').replace(/\r\n/g, '\n').trim();
const named = z.object({ full_name: z.string() });
const branchPull = z.object({ merged_at: z.string().nullish(), head: z.object({ sha: z.string() }) });

/** The pull requests of a repository, by the workspace's GitHub connection. Fails with a sentence without one. */
export function pullRequestsOf(ctx: ServerContext, orgId: string, repoUrl: string) {
  const fullName = repositoryOnGithub(repoUrl);
  if (!fullName) throw conflict('This agent’s repository isn’t on GitHub, so it has no pull requests.');
  const token = githubToken(ctx, orgId);
  if (!token) throw conflict('Connect GitHub in the workspace’s settings to open pull requests.');
  const repository = githubRepository(ctx, token, fullName, orgId);
  /** How a list of pull requests is asked for one branch. The repository may have another owner by now. */
  const labelOf = async (branch: string) => `${(await repository.read('', named)).full_name.split('/')[0]}:${branch}`;

  /** The one that is open for a branch. */
  async function openFrom(branch: string) {
    const query = new URLSearchParams({ state: 'open', head: await labelOf(branch) });
    const [found] = await repository.read(`/pulls?${query}`, z.array(pullRequest));
    return found;
  }

  return {
    openFrom,

    /**
     * Opens a pull request and gives its address. One that is open for the branch already is as good. Where the base was
     * merged and deleted meanwhile, it goes into the default branch, as GitHub has it for those that are open then.
     */
    async open({ head, base, title, body, owner }: NewPullRequest): Promise<string> {
      const wanted = { head, base, title: cut(title, MAX_TITLE), body: cut(body, MAX_BODY) };
      let response = await repository.send('POST', '/pulls', wanted);
      const isThere = () => /already exists/i.test(reasonOf(response));
      if (response.status === 422 && !isThere() && !(await repository.hasBranch(base))) {
        response = await repository.send('POST', '/pulls', { ...wanted, base: await repository.defaultBranch() });
      }
      const opened =
        response.status === 201 ? repository.parse(response, pullRequest) : isThere() && (await openFrom(head));
      if (!opened) {
        throw failureOf(response, `The workspace’s GitHub connection may not open pull requests in ${fullName}.`);
      }
      const url = opened.html_url;
      saveOpenedPull(ctx.db, { ...owner, orgId, url, title: opened.title, head, base: opened.base.ref });
      return url;
    },

    /** Gives one a new text, unless a person has written there since. Answers whether the new one stands there now. */
    async updateText(url: string, { body, replaces }: { body: string; replaces: string }): Promise<boolean> {
      const path = `/pulls/${url.split('/').at(-1)}`;
      const wanted = cut(body, MAX_BODY);
      const found = textOf(await repository.read(path, pullText, { fresh: true }));
      if (found === textOf({ body: wanted })) return true;
      if (found !== textOf({ body: cut(replaces, MAX_BODY) })) return false;
      repository.parse(await repository.send('PATCH', path, { body: wanted }), pullText);
      return true;
    },

    /** The last commit that was merged from a branch; null unless its latest pull request was merged. */
    async mergedFrom(branch: string): Promise<string | null> {
      const query = { state: 'all', head: await labelOf(branch), direction: 'desc', per_page: '1' };
      const path = `/pulls?${new URLSearchParams(query)}`;
      const [latest] = await repository.read(path, z.array(branchPull), { fresh: true });
      return latest?.merged_at ? latest.head.sha : null;
    },
  };
}

const mergeResult = z.object({ merged: z.boolean(), message: z.string().optional() });

/**
 * Through the account that is `preferred`, unless that may only read the repository, and only while `sha` is the head.
 * That GitHub can't merge it, as with conflicts or missing checks, is an answer and no failure.
 */
export async function mergePullRequest(
  repository: GithubRepository,
  number: number,
  method: MergeMethod,
  { sha, preferred }: { sha?: string; preferred?: GithubRepository } = {},
): Promise<MergeResult> {
  const send = (through: GithubRepository) =>
    through.send('PUT', `/pulls/${number}/merge`, { merge_method: method, sha });
  try {
    const first = preferred && (await send(preferred));
    const response = first && !isDenied(first) ? first : await send(repository);
    if (response.status === 405 || response.status === 409) return { merged: false, message: reasonOf(response) };
    return repository.parse(response, mergeResult);
  } catch (error) {
    // It may have merged, and only its answer was lost.
    const pull = await readPullRequest(repository, number, { fresh: true }).catch(() => null);
    if (pull?.state !== 'merged') throw error;
    return { merged: true };
  }
}
