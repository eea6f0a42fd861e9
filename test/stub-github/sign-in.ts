import { generateKeyPairSync, type KeyObject, randomBytes, verify } from 'node:crypto';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Accounts } from './accounts';
import { type GithubRequest, notFound, pageOf, Reply, type Router } from './router';

const OAUTH = { clientId: 'oauth-client', clientSecret: 'oauth-client-secret' };
const APP = { clientId: 'app-client', clientSecret: 'app-client-secret' };
const SLUG = 'nuvra-test';

interface Installation {
  id: number;
  /** The organisation or user that the App is installed on. */
  account: string;
  /** The logins for which GitHub lists it. */
  users: string[];
}

/** OAuth and the App. The person at GitHub agrees to everything at once. */
export function serveSignIn({ route, url }: Router, { loginOf, issueToken }: Accounts) {
  const installations: Installation[] = [];
  const signIn = {
    /** Who is signed in at GitHub in the browser. */
    login: 'octo',
    /** The callback that the App is registered with: `{web origin}/github/callback`. */
    appCallback: '',
    /** How long an installation's token works. */
    tokenLifetimeMs: 60 * 60_000,
  };
  const codes = new Map<string, { login: string; client: typeof OAUTH }>();
  let publicKey: KeyObject | undefined;

  function sendBack(callback: string, client: typeof OAUTH, query: Record<string, string>) {
    const code = randomBytes(10).toString('hex');
    codes.set(code, { login: signIn.login, client });
    return new Reply(302, '', { Location: `${callback}?${new URLSearchParams({ code, ...query })}` });
  }

  function requireAppJwt({ token }: GithubRequest): void {
    const [header = '', payload = '', signature = ''] = token.split('.');
    const isSigned =
      publicKey &&
      verify('sha256', Buffer.from(`${header}.${payload}`), publicKey, Buffer.from(signature, 'base64url'));
    const { iss, iat, exp } = isSigned ? JSON.parse(Buffer.from(payload, 'base64url').toString()) : ({} as never);
    const now = Date.now() / 1000;
    if (iss !== APP.clientId || !(iat <= now && exp > now && exp <= now + 600)) {
      throw new Reply(401, { message: 'A JSON web token could not be decoded' });
    }
  }

  route('GET /login/oauth/authorize', ({ query }) =>
    query.client_id === OAUTH.clientId ? sendBack(query.redirect_uri!, OAUTH, { state: query.state! }) : notFound(),
  );
  route(`GET /apps/${SLUG}/installations/new`, ({ query }) => {
    const id = 1000 + installations.length;
    installations.push({ id, account: `${signIn.login}-org`, users: [signIn.login] });
    const answer = { installation_id: String(id), setup_action: 'install', state: query.state! };
    return sendBack(signIn.appCallback, APP, answer);
  });
  // GitHub refuses here with status 200.
  route('POST /login/oauth/access_token', ({ body }) => {
    const grant = codes.get(body.code);
    codes.delete(body.code);
    if (!grant) return { error: 'bad_verification_code' };
    if (body.client_id !== grant.client.clientId || body.client_secret !== grant.client.clientSecret) {
      return { error: 'incorrect_client_credentials' };
    }
    return { access_token: issueToken(grant.login), token_type: 'bearer' };
  });

  route('GET /app', (request) => {
    requireAppJwt(request);
    return { id: 1, slug: SLUG };
  });
  route('GET /user/installations', (request) => {
    const login = loginOf(request);
    const own = installations.filter(({ users }) => users.includes(login));
    return {
      total_count: own.length,
      installations: pageOf(own, request).map(({ id, account }) => ({
        id,
        app_slug: SLUG,
        account: { login: account },
      })),
    };
  });
  route('POST /app/installations/:id/access_tokens', (request) => {
    requireAppJwt(request);
    if (!installations.some(({ id }) => String(id) === request.params.id)) return notFound();
    const expiresAt = new Date(Date.now() + signIn.tokenLifetimeMs);
    return new Reply(201, { token: issueToken(`${SLUG}[bot]`), expires_at: expiresAt.toISOString() });
  });

  /** The settings of a server that offers OAuth and the App. The App's private key is written into `folder`. */
  function signInEnv(folder: string): Record<string, string> {
    const pair = generateKeyPairSync('rsa', { modulusLength: 2048 });
    publicKey = pair.publicKey;
    const keyFile = join(folder, 'github-app.pem');
    writeFileSync(keyFile, pair.privateKey.export({ type: 'pkcs1', format: 'pem' }));
    return {
      NUVRA_GITHUB_API: url,
      NUVRA_GITHUB_WEB: url,
      NUVRA_GITHUB_CLIENT_ID: OAUTH.clientId,
      NUVRA_GITHUB_CLIENT_SECRET: OAUTH.clientSecret,
      NUVRA_GITHUB_APP_KEY: keyFile,
      NUVRA_GITHUB_APP_CLIENT_ID: APP.clientId,
      NUVRA_GITHUB_APP_CLIENT_SECRET: APP.clientSecret,
    };
  }

  return { installations, signIn, signInEnv };
}
