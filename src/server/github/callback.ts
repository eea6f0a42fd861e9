import { isPersonalOrganizationId } from '../../common/workspaces';
import { personOrSignIn } from '../accounts/sign-in-pages';
import type { App, ServerContext } from '../core/app';
import { badInput, Failure, forbidden } from '../core/failure';
import { requireManager, workspaceOf } from '../workspaces/workspace-of';
import { finishAppInstall } from './app-install';
import { deleteFlow, type Flow, flowByState } from './flow';
import { CALLBACK_PATH, finishOauth } from './oauth';

type Query = Partial<Record<'state' | 'code' | 'installation_id' | 'setup_action' | 'error', string>>;

/** Stores what the browser brought back, or fails with the sentence for its last page. */
async function finishFlow(ctx: ServerContext, flow: Flow, person: { id: string }, query: Query): Promise<void> {
  // Otherwise a forwarded link would put this person's GitHub token into the sender's workspace.
  if (person.id !== flow.personId) {
    throw forbidden('This browser is signed in to Nuvra as somebody other than who began connecting GitHub.');
  }
  requireManager(workspaceOf(ctx.db, person, flow.orgId));
  if (query.error === 'access_denied') throw badInput('Access wasn’t allowed on GitHub.');
  if (query.setup_action === 'request') {
    throw badInput('An owner of that GitHub organisation has to approve the App. Install it again once they have.');
  }
  if (!query.code) throw badInput('GitHub didn’t finish the sign-in. Start again from the app.');
  if (flow.kind === 'oauth') await finishOauth(ctx, flow, query.code);
  else await finishAppInstall(ctx, flow, query.code, query.installation_id ?? '');
}

/** The page that tells how the flow ended. */
function lastPage(ctx: ServerContext, flow: Flow | undefined, failure?: string): string {
  const url = new URL((!failure && flow?.returnTo) || '/settings', ctx.webUrl());
  url.searchParams.set('github', failure ? 'error' : flow?.kind === 'app' ? 'app' : 'connected');
  if (failure) url.searchParams.set('message', failure);
  if (flow && !isPersonalOrganizationId(flow.orgId)) url.searchParams.set('org', flow.orgId);
  return url.pathname + url.search;
}

/** Where GitHub sends the browser at the end of both flows. */
export function serveCallback(site: App, ctx: ServerContext): void {
  site.get<{ Querystring: Query }>(CALLBACK_PATH, { exposeHeadRoute: false }, async (request, reply) => {
    const { state = '' } = request.query;
    const flow = flowByState(ctx.db, state);
    const end = (failure?: string) => reply.redirect(lastPage(ctx, flow, failure), 303);
    if (!flow) return end('This link has been used already or is too old. Start again from the app.');
    // The sign-in page leads back here, so the state has to outlast it.
    const person = personOrSignIn(ctx, request, reply);
    if (!person) return reply;
    deleteFlow(ctx.db, state);
    try {
      await finishFlow(ctx, flow, person, request.query);
    } catch (error) {
      if (!(error instanceof Failure)) throw error;
      return end(error.message);
    }
    return end();
  });
}
