import type { OAuthClientProvider, OAuthDiscoveryState } from '@modelcontextprotocol/sdk/client/auth.js';
import type { OAuthClientInformationMixed, OAuthTokens } from '@modelcontextprotocol/sdk/shared/auth.js';
import { APP_NAME } from '../../../common/app-name';
import type { ServerContext } from '../../core/app';
import { Failure } from '../../core/failure';
import { addressGuard, checkAddress, type Reach } from './address-guard';
import { type GuardedFetch, openGuardedFetch } from './guarded-fetch';
import { OutsideError, withDeadline } from './outside-error';

export const CALLBACK_PATH = '/integrations/callback';
const STEP_MS = 15_000;

/** All that the SDK needs to go on later, also after a restart. Stored only sealed. */
export interface OauthState {
  redirectUrl: string;
  reach: Reach;
  discovery?: OAuthDiscoveryState;
  client?: OAuthClientInformationMixed;
  verifier?: string;
  tokens?: OAuthTokens;
}

type Sdk = typeof import('@modelcontextprotocol/sdk/client/auth.js');

/** Keeps what the SDK learns in `oauth`. */
const providerOf = (oauth: OauthState): OAuthClientProvider => ({
  redirectUrl: oauth.redirectUrl,
  clientMetadata: {
    client_name: APP_NAME,
    redirect_uris: [oauth.redirectUrl],
    grant_types: ['authorization_code', 'refresh_token'],
    response_types: ['code'],
    token_endpoint_auth_method: 'none',
  },
  discoveryState: () => oauth.discovery,
  saveDiscoveryState: (discovery) => void Object.assign(oauth, { discovery }),
  clientInformation: () => oauth.client,
  saveClientInformation: (client) => void Object.assign(oauth, { client }),
  codeVerifier: () => oauth.verifier ?? '',
  saveCodeVerifier: (verifier) => void Object.assign(oauth, { verifier }),
  tokens: () => oauth.tokens,
  saveTokens: (tokens) => void Object.assign(oauth, { tokens, verifier: undefined }),
  // Only a new sign-in may end with these two: the SDK would send a spent code again, or ask for a browser.
  invalidateCredentials: () => Promise.reject(new Error('Refused')),
  redirectToAuthorization: () => Promise.reject(new Error('Refused')),
});

/** One exchange with the servers. The SDK's errors quote their answers, so `otherwise` is said in their place. */
async function step<T>(
  ctx: ServerContext,
  url: URL,
  before: OauthState,
  otherwise: string,
  work: (sdk: Sdk, oauth: OauthState, fetchFn: GuardedFetch['fetch']) => Promise<T>,
): Promise<[OauthState, T]> {
  const oauth = { ...before };
  const guard = addressGuard(ctx, url, oauth.reach);
  const [sdk, out] = await Promise.all([import('@modelcontextprotocol/sdk/client/auth.js'), openGuardedFetch(guard)]);
  try {
    const result = await withDeadline(STEP_MS, () => work(sdk, oauth, out.fetch));
    return [{ ...oauth, reach: guard.reach }, result];
  } catch (error) {
    throw error instanceof Failure ? error : new OutsideError(otherwise);
  } finally {
    out.close();
  }
}

/** The server's name for OAuth, which other servers are told: without the secrets that an address may hold. */
const resourceOf = ({ origin, pathname }: URL) => origin + pathname;

/** Discovers, registers, and answers the address where the person signs in. */
export async function beginOauth(ctx: ServerContext, url: URL, state: string): Promise<[OauthState, URL]> {
  const noOauth =
    'This server offers no OAuth sign-in that apps can register for. Choose “API key” instead, and leave the key empty if the server asks for none.';
  const start: OauthState = { redirectUrl: ctx.webUrl() + CALLBACK_PATH, reach: 'private' };
  const [oauth, signIn] = await step(ctx, url, start, noOauth, async (sdk, oauth, fetchFn) => {
    // Its refusal names where the metadata are, if not in the usual place.
    const refusal = await fetchFn(url, {
      method: 'POST',
      headers: { 'Content-Type': 'application/json', Accept: 'application/json, text/event-stream' },
      body: JSON.stringify({ jsonrpc: '2.0', id: 0, method: 'ping' }),
    });
    await refusal.body?.cancel();
    const { resourceMetadataUrl, scope } = sdk.extractWWWAuthenticateParams(refusal);
    let target!: URL;
    const provider: OAuthClientProvider = {
      ...providerOf(oauth),
      state: () => state,
      redirectToAuthorization(address) {
        target = address;
      },
    };
    await sdk.auth(provider, { serverUrl: resourceOf(url), resourceMetadataUrl, scope, fetchFn });
    return target;
  });
  await checkAddress(addressGuard(ctx, url, oauth.reach), signIn);
  return [oauth, signIn];
}

/** Gets tokens for the code that a browser brought back, or without one for the refresh token. */
export async function fetchTokens(
  ctx: ServerContext,
  url: URL,
  before: OauthState,
  code?: string,
): Promise<OauthState> {
  const otherwise = code
    ? 'The server didn’t confirm the sign-in. Start again from the app.'
    : 'The sign-in has run out. Add the connector again, or give it a token.';
  const [oauth] = await step(ctx, url, before, otherwise, async (sdk, oauth, fetchFn) => {
    await sdk.auth(providerOf(oauth), { serverUrl: resourceOf(url), authorizationCode: code, fetchFn });
    // It goes into a header, whose errors would quote it.
    if (!/^[!-~]+$/.test(oauth.tokens?.access_token ?? '')) throw new Error('Unusable token');
  });
  return oauth;
}
