import { githubEndpoints } from '../../common/api/github';
import type { App, Person, ServerContext } from '../core/app';
import { serve } from '../core/serve';
import { githubStatus } from '../keys/github';
import { requireManager, workspaceOf } from '../workspaces/workspace-of';
import { startAppInstall } from './app-install';
import { deleteInstallation } from './installation';
import { startOauth } from './oauth';

export function githubRoutes(api: App, ctx: ServerContext): void {
  const managed = (person: Person, orgId?: string | null) => requireManager(workspaceOf(ctx.db, person, orgId));

  serve(api, githubEndpoints, {
    'POST /workspace/github/oauth/start': ({ person, body }) => ({
      url: startOauth(ctx, person.id, managed(person, body.orgId).id, body.returnTo),
    }),
    'POST /workspace/github/app/install': async ({ person, body }) => ({
      url: await startAppInstall(ctx, person.id, managed(person, body.orgId).id),
    }),
    'DELETE /workspace/github/app': ({ person, query }) => {
      const workspace = managed(person, query.orgId);
      deleteInstallation(ctx.db, workspace.id);
      return githubStatus(ctx, workspace);
    },
  });
}
