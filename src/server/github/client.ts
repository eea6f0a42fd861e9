import type { ServerContext } from '../core/app';
import { Failure } from '../core/failure';

export interface GithubResponse {
  status: number;
  /** Null when it is no JSON. */
  body: unknown;
}

/** One JSON request to an address of GitHub. Redirects are refused, so that a credential reaches no other host. */
export async function sendToGithub(
  url: string,
  { method = 'GET', token, body }: { method?: string; token?: string; body?: object },
): Promise<GithubResponse> {
  const response = await fetch(url, {
    method,
    headers: {
      Accept: 'application/json',
      'User-Agent': 'Nuvra',
      ...(token && { Authorization: `Bearer ${token}` }),
      ...(body && { 'Content-Type': 'application/json' }),
    },
    body: body && JSON.stringify(body),
    redirect: 'error',
    signal: AbortSignal.timeout(30_000),
  }).catch(() => {
    throw new Failure(502, 'GitHub can’t be reached right now. Try again later.');
  });
  return { status: response.status, body: await response.json().catch(() => null) };
}

/** A request to GitHub's API. It fails only without an answer: what a status means is for the caller to say. */
export const githubRequest = ({ config }: ServerContext, token: string, method: string, path: string, body?: object) =>
  sendToGithub(config.githubApi + path, { method, token, body });
