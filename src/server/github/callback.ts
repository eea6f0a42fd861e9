/*
 * Registers the address GitHub returns to by giving serveWayBack the stored flows, a finishing
 * step and the query for the way home. finish turns down incomplete returns, then the flow's kind
 * picks the OAuth or the App ending.
 */
import { isPersonalOrganizationId } from '../../common/workspaces';
import { serveWayBack } from '../accounts/way-back';
import type { App, ServerContext } from '../core/app';
import { badInput } from '../core/failure';
import { finishAppInstall } from './app-install';
import { flows } from './flows';
import { CALLBACK_PATH, finishOauth } from './oauth';

/** Where GitHub sends the browser at the end of both flows. */
export const serveCallback = (site: App, ctx: ServerContext) =>
  serveWayBack(site, ctx, CALLBACK_PATH, {
    codes: flows,
    deed: 'connecting GitHub',
    async finish(flow, { error, setup_action, code, installation_id = '' }) {
      // This and the next case precede the check for a code, whose general message would otherwise
      // hide the reason.
      if (error === 'access_denied') throw badInput('Access wasn’t allowed on GitHub.');
      if (setup_action === 'request') {
        throw badInput('An owner of that GitHub organisation has to approve the App. Install it again once they have.');
      }
      if (!code) throw badInput('GitHub didn’t finish the sign-in. Start again from the app.');
      if (flow.kind === 'oauth') await finishOauth(ctx, flow, code);
      else await finishAppInstall(ctx, flow, code, installation_id);
    },
    home: '/settings',
    // A failure gives "error" whatever the kind. The flow may be absent, and a personal
    // workspace's id is left out.
    tell: (hasFailed, flow) => ({
      github: hasFailed ? 'error' : flow?.kind === 'app' ? 'app' : 'connected',
      org: flow && !isPersonalOrganizationId(flow.org_id) ? flow.org_id : undefined,
    }),
  });
