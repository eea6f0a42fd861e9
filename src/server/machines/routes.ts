import { machineEndpoints } from '../../common/api/machines';
import type { App, ServerContext } from '../core/app';
import { notFound } from '../core/failure';
import { serve } from '../core/serve';
import { transaction } from '../core/transaction';
import { isManager, requireManager, requireTeam, workspaceOf } from '../workspaces/workspace-of';
import {
  changeMachine,
  machineFor,
  machineRecord,
  machinesOf,
  managedMachine,
  membersAmong,
  removeMachine,
  runBooks,
} from './machine';
import { installScript, setupCommands } from './setup-commands';
import { connectMachine, createSetupToken, deleteSetupToken, pendingTokens, setupTokenById } from './setup-tokens';

export function machineRoutes(api: App, ctx: ServerContext, site: App): void {
  const { db } = ctx;

  serve(api, machineEndpoints, {
    'GET /machines': ({ person, query }) => {
      const workspace = workspaceOf(db, person, query.orgId);
      const canAddTeam = !workspace.isPersonal && isManager(workspace);
      return {
        machines: machinesOf(ctx, person, query.orgId),
        tokens: [...pendingTokens(db, person, null), ...(canAddTeam ? pendingTokens(db, person, workspace.id) : [])],
        canAddTeam,
      };
    },
    'PATCH /machines/:id': ({ person, params, body }) => ({
      machine: machineRecord(ctx, person, changeMachine(ctx, managedMachine(db, person, params.id), body)),
    }),
    'DELETE /machines/:id': ({ person, params }) => removeMachine(ctx, managedMachine(db, person, params.id)),
    'GET /machines/:id/runs': ({ person, params }) => {
      const { id } = machineFor(db, person, params.id);
      return { runs: runBooks(ctx).flatMap((book) => book.roomRunsOn(id)) };
    },

    'POST /machines/tokens': ({ person, body }) => {
      const orgId = body.kind === 'team' ? requireManager(requireTeam(workspaceOf(db, person, body.orgId))).id : null;
      const memberIds = orgId ? membersAmong(db, orgId, body.memberIds) : [];
      // No token stays behind when there are no commands to show it in.
      return transaction(ctx, () => {
        const { token, info } = createSetupToken(db, person, { ...body, orgId, memberIds });
        return { info, commands: setupCommands(ctx, token) };
      });
    },
    'DELETE /machines/tokens/:id': ({ person, params }) => {
      const token = setupTokenById(db, params.id);
      if (!token || (!token.org_id && token.person_id !== person.id)) throw notFound();
      if (token.org_id) requireManager(workspaceOf(db, person, token.org_id));
      deleteSetupToken(db, token.id);
    },
    'POST /machines/connect': ({ body }) => connectMachine(db, body),
  });

  site.get('/install.sh', (_request, reply) =>
    reply.type('text/plain; charset=utf-8').send(installScript(ctx.config.cliPackage)),
  );
}
