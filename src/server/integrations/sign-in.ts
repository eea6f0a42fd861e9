import { type Begun, START_AGAIN, serveWayBack } from '../accounts/way-back';
import type { App, ServerContext } from '../core/app';
import { codesIn } from '../core/codes';
import { badInput, conflict } from '../core/failure';
import { sitePath } from '../core/pages/site-path';
import { newCode } from '../core/secrets';
import { addConnection } from './connect';
import { addressGuard, checkAddress, parseMcpUrl } from './outside/address-guard';
import { beginOauth, CALLBACK_PATH, fetchTokens, type OauthState } from './outside/oauth';

const LIFETIME_MS = 10 * 60_000;

/** A sign-in to a custom server that is under way in somebody's browser. */
interface SignIn extends Begun {
  label: string;
  /** Sealed: the address, the client and the verifier. */
  secret: string;
}
const signIns = codesIn<SignIn>('connection_sign_ins', 'state_hash');

/** Answers the address for the browser. */
export async function startSignIn(
  ctx: ServerContext,
  personId: string,
  orgId: string,
  { mcpUrl, label, returnTo }: { mcpUrl: string; label?: string; returnTo?: string },
): Promise<string> {
  const url = parseMcpUrl(mcpUrl);
  await checkAddress(addressGuard(ctx, url), url);
  const state = newCode();
  const [oauth, address] = await beginOauth(ctx, url, state);
  const secret = ctx.secrets.seal(JSON.stringify({ url, oauth }));
  const begun = { person_id: personId, org_id: orgId, return_to: sitePath(returnTo) };
  signIns.issue(ctx.db, { ...begun, label: label || 'Custom MCP', secret }, LIFETIME_MS, state);
  return address.href;
}

/** Where a custom server sends the browser back to. */
export const serveSignInCallback = (site: App, ctx: ServerContext) =>
  serveWayBack(site, ctx, CALLBACK_PATH, {
    codes: signIns,
    deed: 'adding the connector',
    async finish({ org_id, person_id, label, secret }, { error, code }) {
      if (error === 'access_denied') throw badInput('Access wasn’t allowed.');
      if (!code) throw badInput('The server didn’t finish the sign-in. Start again from the app.');
      const begun: { url: string; oauth: OauthState } | null = JSON.parse(ctx.secrets.open(secret) ?? 'null');
      if (!begun) throw conflict(START_AGAIN);
      const oauth = await fetchTokens(ctx, new URL(begun.url), begun.oauth, code);
      const { lastError } = await addConnection(
        ctx,
        { org_id, person_id, label, provider: 'custom', scope: 'org', expires_at: null },
        { url: begun.url, header: 'Authorization', oauth },
      );
      if (lastError) throw conflict(`Connected, but the health check failed: ${lastError}`);
    },
    home: '/integrations?tab=connected',
    tell: (hasFailed) => ({ composio: hasFailed ? 'error' : 'connected' }),
  });
