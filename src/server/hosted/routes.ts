import { hostedEndpoints } from '../../common/api/hosted';
import type { App, ServerContext } from '../core/app';
import { serve } from '../core/serve';
import { workspaceOf } from '../workspaces/workspace-of';
import { agentBackends } from './backends';

export function hostedRoutes(api: App, ctx: ServerContext): void {
  serve(api, hostedEndpoints, {
    'GET /agent-backends': async ({ person, query }) => ({
      backends: await agentBackends(ctx, person, workspaceOf(ctx.db, person, query.orgId)),
    }),
  });
}
