import { machineEndpoints } from '../../common/api/machines';
import type { App, ServerContext } from '../core/app';
import { requireUnchanged } from '../core/edited-from';
import { notFound } from '../core/failure';
import { serve } from '../core/serve';
import { isManager, requireManager, requireTeam, workspaceOf } from '../workspaces/workspace-of';
import { machineLink } from './link';
import { changeMachine, machineRecord, machinesOf, managedMachine, membersAmong, removeMachine } from './machine';
import { reachNote, setupCommands } from './setup-commands';
import { connectMachine, createSetupToken, deleteSetupToken, pendingTokens, setupTokenById } from './setup-tokens';
import { workerDownload } from './worker-download';

export function machineRoutes(api: App, ctx: ServerContext): void {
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
    'PATCH /machines/:id': ({ person, params, body: { editedFrom, ...changes } }) => {
      const machine = managedMachine(db, person, params.id);
      requireUnchanged(machineRecord(ctx, person, machine), editedFrom);
      return { machine: machineRecord(ctx, person, changeMachine(ctx, machine, changes)) };
    },
    'DELETE /machines/:id': ({ person, params }) => removeMachine(ctx, managedMachine(db, person, params.id)),

    'POST /machines/find-tools': ({ person }) => {
      for (const { id, agents } of machinesOf(ctx, person)) {
        if (agents.some(({ installed, tooOld }) => !installed || tooOld))
          machineLink(ctx).send(id, 'worker:find-tools', {});
      }
    },

    'POST /machines/tokens': async ({ person, body }) => {
      const download = await workerDownload(ctx);
      const orgId = body.kind === 'team' ? requireManager(requireTeam(workspaceOf(db, person, body.orgId))).id : null;
      const memberIds = orgId ? membersAmong(db, orgId, body.memberIds) : [];
      const { token, info } = createSetupToken(db, person, { ...body, orgId, memberIds });
      return { info, commands: setupCommands(download, token), note: reachNote(download) };
    },
    'DELETE /machines/tokens/:id': ({ person, params }) => {
      const token = setupTokenById(db, params.id);
      if (!token || (!token.org_id && token.person_id !== person.id)) throw notFound();
      if (token.org_id) requireManager(workspaceOf(db, person, token.org_id));
      deleteSetupToken(db, token.id);
    },
    'POST /machines/connect': ({ body }) => connectMachine(db, body),
  });
}
