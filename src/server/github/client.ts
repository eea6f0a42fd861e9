import { parseJson } from '../../common/json-record';
import type { ServerContext } from '../core/app';
import { conflict, Failure } from '../core/failure';

export interface GithubResponse {
  status: number;
  /** Null when it is no JSON. */
  body: unknown;
  headers: Headers;
  /** Of the body, in characters. */
  length: number;
}

/** GitHub didn't answer, or can't right now: the same may go well later. */
export class GithubAway extends Failure {
  constructor(sentence = 'GitHub can’t be reached right now. Try again later.') {
    super(502, sentence);
  }

  /** Without advice, for whoever goes on trying. */
  get sentence(): string {
    return this.message.replace(/ Try again later\.$/, '');
  }
}

/** The connection is missing, or may not do that. Only people can change it, and then the same may go well. */
export class GithubDenied extends Failure {
  constructor(sentence: string) {
    super(409, sentence);
  }
}

interface GithubQuestion {
  method?: string;
  token?: string;
  body?: object;
  etag?: string;
}

const MAX_REDIRECTS = 3;

/**
 * One JSON request to an address of GitHub. Of a repository that was renamed, GitHub names the new address, which is
 * asked instead. A credential reaches no other host.
 */
export async function sendToGithub(url: string, question: GithubQuestion, redirects = 0): Promise<GithubResponse> {
  const { method = 'GET', token, body, etag } = question;
  const away = () => Promise.reject(new GithubAway());
  const response = await fetch(url, {
    method,
    headers: {
      Accept: 'application/json',
      'User-Agent': 'Nuvra',
      ...(token && { Authorization: `Bearer ${token}` }),
      ...(body && { 'Content-Type': 'application/json' }),
      ...(etag && { 'If-None-Match': etag }),
    },
    body: body && JSON.stringify(body),
    redirect: 'manual',
    signal: AbortSignal.timeout(30_000),
  }).catch(away);
  const { status, headers } = response;
  const text = await response.text().catch(away);
  if (status >= 300 && status < 400 && status !== 304) {
    const location = headers.get('location');
    const next = location && URL.canParse(location, url) ? new URL(location, url) : null;
    if (next?.origin === new URL(url).origin && redirects < MAX_REDIRECTS) {
      return sendToGithub(next.href, question, redirects + 1);
    }
    throw conflict('GitHub says that this has moved. If a repository was renamed, use its new address.');
  }
  return { status, headers, body: parseJson(text), length: text.length };
}

/** A request to GitHub's API. It fails only without an answer: what a status means is for the caller to say. */
export const githubRequest = ({ config }: ServerContext, token: string, method: string, path: string, body?: object) =>
  sendToGithub(config.githubApi + path, { method, token, body });
