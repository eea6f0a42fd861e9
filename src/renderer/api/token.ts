import { GENERATION } from '../../common/generation';

/**
 * The page's copy of the bearer token. The host owns the token; here it is kept until shortly before it expires, and
 * all who ask at once share one call.
 */
type TokenGetter = () => Promise<string | null>;

let tokenGetter: TokenGetter | null = null;
let cachedToken: { token: string; expiresAt: number } | null = null;
let tokenRequest: Promise<string | null> | null = null;
/** Rises with each new source, so that an answer of the former one is never kept. */
let tokenGeneration = 0;

export function setTokenGetter(getter: TokenGetter): void {
  tokenGeneration += 1;
  tokenGetter = getter;
  cachedToken = null;
  tokenRequest = null;
}

export function invalidateAuthToken(): void {
  cachedToken = null;
}

function freshToken(): string | null {
  if (cachedToken && cachedToken.expiresAt > Date.now()) return cachedToken.token;
  cachedToken = null;
  return null;
}

/** The expiry written in a JSON Web Token; a minute from now for any other text. */
export function tokenExpiresAt(token: string): number {
  try {
    const part = token.split('.')[1] ?? '';
    const base64 = part.replaceAll('-', '+').replaceAll('_', '/');
    const { exp } = JSON.parse(atob(base64.padEnd(Math.ceil(base64.length / 4) * 4, '='))) as { exp?: unknown };
    if (typeof exp === 'number' && Number.isFinite(exp)) return exp * 1000;
  } catch {}
  return Date.now() + 60_000;
}

function requestTokenOnce(): Promise<string | null> {
  const fresh = freshToken();
  if (fresh) return Promise.resolve(fresh);
  if (tokenRequest) return tokenRequest;
  const generation = tokenGeneration;
  const getter = tokenGetter;
  const request = (async () => {
    try {
      const token = getter ? await getter() : null;
      if (!token || generation !== tokenGeneration) return null;
      cachedToken = { token, expiresAt: Math.max(Date.now() + 5000, tokenExpiresAt(token) - 30_000) };
      return token;
    } catch {
      return null;
    } finally {
      if (generation === tokenGeneration) tokenRequest = null;
    }
  })();
  tokenRequest = request;
  return request;
}

export async function waitForAuthToken({ attempts = 12, intervalMs = 75 } = {}): Promise<string | null> {
  for (let attempt = 1; attempt <= attempts; attempt += 1) {
    const token = await requestTokenOnce();
    if (token) return token;
    if (attempt < attempts) await new Promise((resolve) => setTimeout(resolve, intervalMs * Math.min(attempt, 4)));
  }
  return null;
}

const bearer = (token: string | null): Record<string, string> => (token ? { Authorization: `Bearer ${token}` } : {});

/** A socket's `auth`, which is asked again at every attempt: the token may have changed since. */
export function socketAuth(send: (auth: object) => void): void {
  waitForAuthToken().then(
    (token) => send({ ...GENERATION, ...(token && { token }) }),
    () => send(GENERATION),
  );
}

export async function authHeaders(): Promise<Record<string, string>> {
  const token = await waitForAuthToken();
  if (!token) console.warn('[api] No auth token available for request');
  return bearer(token);
}

export async function authHeadersFast(): Promise<Record<string, string>> {
  return bearer(await waitForAuthToken({ attempts: 3, intervalMs: 50 }));
}
