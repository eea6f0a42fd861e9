import { personOrSignIn } from '../accounts/sign-in-pages';
import type { App, ServerContext } from '../core/app';
import { badInput, conflict, Failure, forbidden } from '../core/failure';
import { sitePath } from '../core/pages/site-path';
import { hashCode, newCode } from '../core/secrets';
import { requireManager, workspaceOf } from '../workspaces/workspace-of';
import { addConnection } from './connect';
import { addressGuard, checkAddress, parseMcpUrl } from './outside/address-guard';
import { beginOauth, CALLBACK_PATH, fetchTokens, type OauthState } from './outside/oauth';

const LIFETIME_MS = 10 * 60_000;
const START_AGAIN = 'This link has been used already or is too old. Start again from the app.';

/** A sign-in to a custom server that is under way in somebody's browser. */
interface SignInRow {
  org_id: string;
  person_id: string;
  label: string;
  return_to: string | null;
  secret: string;
}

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
  ctx.db.prepare('DELETE FROM connection_sign_ins WHERE expires_at < ?').run(Date.now());
  ctx.db
    .prepare(
      `INSERT INTO connection_sign_ins (state_hash, org_id, person_id, label, return_to, secret, expires_at)
       VALUES (?, ?, ?, ?, ?, ?, ?)`,
    )
    .run(hashCode(state), orgId, personId, label || 'Custom MCP', sitePath(returnTo), secret, Date.now() + LIFETIME_MS);
  return address.href;
}

type Query = Partial<Record<'state' | 'code' | 'error', string>>;

/** Makes the connection, or fails with the sentence for the browser's last page. */
async function finishSignIn(ctx: ServerContext, row: SignInRow, person: { id: string }, query: Query): Promise<void> {
  // Otherwise a forwarded link would put this person's account into the sender's workspace.
  if (person.id !== row.person_id) {
    throw forbidden('This browser is signed in to Nuvra as somebody other than who began adding the connector.');
  }
  requireManager(workspaceOf(ctx.db, person, row.org_id));
  if (query.error === 'access_denied') throw badInput('Access wasn’t allowed.');
  if (!query.code) throw badInput('The server didn’t finish the sign-in. Start again from the app.');
  const begun: { url: string; oauth: OauthState } | null = JSON.parse(ctx.secrets.open(row.secret) ?? 'null');
  if (!begun) throw conflict(START_AGAIN);
  const oauth = await fetchTokens(ctx, new URL(begun.url), begun.oauth, query.code);
  const { org_id, person_id, label } = row;
  const { lastError } = await addConnection(
    ctx,
    { org_id, person_id, label, provider: 'custom', scope: 'org', expires_at: null },
    { url: begun.url, header: 'Authorization', oauth },
  );
  if (lastError) throw conflict(`Connected, but the health check failed: ${lastError}`);
}

function lastPage(ctx: ServerContext, row: SignInRow | undefined, failure?: string): string {
  const url = new URL((!failure && row?.return_to) || '/integrations?tab=connected', ctx.webUrl());
  url.searchParams.set('composio', failure ? 'error' : 'connected');
  if (failure) url.searchParams.set('message', failure);
  return url.pathname + url.search;
}

/** Where a custom server sends the browser back to. */
export function serveSignInCallback(site: App, ctx: ServerContext): void {
  site.get<{ Querystring: Query }>(CALLBACK_PATH, { exposeHeadRoute: false }, async (request, reply) => {
    const hash = hashCode(request.query.state ?? '');
    const row = ctx.db
      .prepare<[string, number], SignInRow>('SELECT * FROM connection_sign_ins WHERE state_hash = ? AND expires_at > ?')
      .get(hash, Date.now());
    if (!row) return reply.redirect(lastPage(ctx, row, START_AGAIN), 303);
    // The sign-in page leads back here, so the state has to outlast it.
    const person = personOrSignIn(ctx, request, reply);
    if (!person) return reply;
    ctx.db.prepare('DELETE FROM connection_sign_ins WHERE state_hash = ?').run(hash);
    const failure = await finishSignIn(ctx, row, person, request.query).catch((error) => {
      if (error instanceof Failure) return error.message;
      throw error;
    });
    return reply.redirect(lastPage(ctx, row, failure ?? undefined), 303);
  });
}
