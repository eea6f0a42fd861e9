import { z } from 'zod';
import { conflict, type Failure } from '../core/failure';
import { GithubAway, GithubDenied, type GithubResponse } from './client';

const refusal = z.object({
  message: z.string().catch(''),
  errors: z
    .array(z.union([z.string(), z.object({ message: z.string() }).transform((each) => each.message)]).catch(''))
    .catch([]),
});

/** GitHub's own words on why it refused; empty without any. */
export function reasonOf({ body }: GithubResponse): string {
  const { message = '', errors = [] } = refusal.safeParse(body).data ?? {};
  return errors.find(Boolean) ?? message;
}

export const isRateLimited = (response: GithubResponse): boolean =>
  response.status === 429 ||
  (response.status === 403 &&
    (response.headers.has('retry-after') ||
      response.headers.get('x-ratelimit-remaining') === '0' ||
      /rate limit/i.test(reasonOf(response))));

/** Whether the token works, but not for this. GitHub hides what a token may not see behind a 404. */
export const isDenied = (response: GithubResponse): boolean =>
  response.status === 404 || (response.status === 403 && !isRateLimited(response));

/** A refusal as a sentence, never with a status that the app would take for its own sign-in or plan. */
export function failureOf(response: GithubResponse, whenDenied: string): Failure {
  if (isRateLimited(response)) {
    return new GithubAway('GitHub’s rate limit for this connection is used up. Try again later.');
  }
  if (response.status === 401) {
    return new GithubDenied('GitHub no longer accepts this connection’s token. Connect GitHub again in the settings.');
  }
  if (isDenied(response)) return new GithubDenied(whenDenied);
  const reason = reasonOf(response);
  return response.status >= 500 || !reason ? new GithubAway() : conflict(`GitHub: ${reason}`);
}
