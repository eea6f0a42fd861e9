import { perServer } from '../core/per-server';
import { hashCode } from '../core/secrets';
import { type GithubResponse, sendToGithub } from './client';

const FRESH_MS = 10_000;
/** Of all bodies together, in characters. */
const MAX_LENGTH = 32 * 1024 * 1024;

interface Entry {
  response: GithubResponse;
  /** When it was asked for, and how often the cache had been expired by then. */
  at: number;
  generation: number;
}

/** GitHub's answers by token and address. A question with an ETag that still fits doesn't count against its rate limit. */
export const readCache = perServer(() => {
  /** The least recently loaded first. */
  const entries = new Map<string, Entry>();
  let length = 0;
  let generation = 0;

  function remove(key: string): void {
    length -= entries.get(key)?.response.length ?? 0;
    entries.delete(key);
  }

  return {
    async get(token: string, url: string, { fresh = false } = {}): Promise<GithubResponse> {
      const key = `${hashCode(token)} ${url}`;
      const known = entries.get(key);
      // One from the future is from before the clock was set back.
      const isFresh = known?.generation === generation && Math.abs(Date.now() - known.at) < FRESH_MS;
      if (isFresh && !fresh) return known.response;
      const asked = { at: Date.now(), generation };
      const answer = await sendToGithub(url, { token, etag: known?.response.headers.get('etag') ?? undefined });
      const response = answer.status === 304 && known ? known.response : answer;
      // Something has happened there, so what else was told before may be old too.
      if (known && response !== known.response) generation++;
      remove(key);
      if (response.status === 200) {
        entries.set(key, { response, ...asked });
        length += response.length;
        while (length > MAX_LENGTH) remove(entries.keys().next().value!);
      }
      return response;
    },

    /** Has everything asked for again, also what is on its way now. */
    expire(): void {
      generation++;
    },
  };
});
