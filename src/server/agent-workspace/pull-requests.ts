import { z } from 'zod';
import type { ServerContext } from '../core/app';
import { conflict, Failure } from '../core/failure';
import { githubRequest } from '../github/client';
import { githubToken } from '../keys/github';

export interface NewPullRequest {
  /** The branch with the work, already pushed, and the one that it goes into. */
  head: string;
  base: string;
  title: string;
  body: string;
}

const pullRequest = z.object({ html_url: z.string().startsWith('https://') });
const refusal = z.object({
  message: z.string().catch(''),
  errors: z.array(z.object({ message: z.string().catch('') })).catch([]),
});

/** Owner and name of a repository on GitHub; null for any other address. */
function repositoryOnGithub(url: string): string | null {
  const known = /^(?:https:\/\/(?:[^/@]*@)?|ssh:\/\/git@|git@)github\.com[/:]([\w.-]+\/[\w.-]+?)(?:\.git)?\/*$/i;
  return known.exec(url.trim())?.[1] ?? null;
}

/** The pull requests of a repository, by the workspace's GitHub connection. Fails with a sentence without one. */
export function pullRequestsOf(ctx: ServerContext, orgId: string, repoUrl: string) {
  const repository = repositoryOnGithub(repoUrl);
  if (!repository) throw conflict('This agent’s repository isn’t on GitHub, so it has no pull requests.');
  const token = githubToken(ctx, orgId);
  if (!token) throw conflict('Connect GitHub in the workspace’s settings to open pull requests.');

  const ask = (method: 'GET' | 'POST', query: string, body?: object) =>
    githubRequest(ctx, token, method, `/repos/${repository}/pulls${query}`, body);

  return {
    /** Opens a pull request and gives its address. One that is open for the branch already is as good. */
    async open(wanted: NewPullRequest): Promise<string> {
      const { status, body: answer } = await ask('POST', '', wanted);
      const opened = pullRequest.safeParse(answer);
      if (status === 201 && opened.success) return opened.data.html_url;
      if ([401, 403, 404].includes(status)) {
        throw conflict(`The workspace’s GitHub connection may not open pull requests in ${repository}.`);
      }
      const { message = '', errors = [] } = refusal.safeParse(answer).data ?? {};
      const reason = errors.find((error) => error.message)?.message ?? message;
      if (/already exists/i.test(reason)) {
        const query = new URLSearchParams({ state: 'open', head: `${repository!.split('/')[0]}:${wanted.head}` });
        const found = z.array(pullRequest).safeParse((await ask('GET', `?${query}`)).body);
        if (found.data?.[0]) return found.data[0].html_url;
      }
      throw new Failure(status === 422 ? 409 : 502, reason ? `GitHub: ${reason}` : 'GitHub didn’t open it. Try again.');
    },
  };
}
