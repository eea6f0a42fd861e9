import { workspaceEndpoints } from '../../common/api/workspaces';
import type { App, Person, ServerContext } from '../core/app';
import { requireUnchanged } from '../core/edited-from';
import { badInput, forbidden, notFound } from '../core/failure';
import { serve } from '../core/serve';
import { taggedJson } from '../core/tagged-json';
import { sendsMail } from '../mail/mail';
import { replacePicture } from '../pictures/picture';
import { changeWorkspace, setMemberRole, transferOwnership } from './change';
import { createTeam } from './create';
import { createInvite, inviteByEmail, invitesOf, revokeInvite } from './invites';
import { joinableOrgs, joinByDomain, joinByInvite } from './join';
import { deleteWorkspace, removeMember } from './leave';
import {
  membersOf,
  orgRecord,
  requireManager,
  requireOwner,
  requireTeam,
  roleIn,
  workspaceOf,
  workspacesOf,
  workspaceToJoin,
} from './workspace-of';

export function workspaceRoutes(api: App, ctx: ServerContext): void {
  const { db } = ctx;

  /** The workspace as the person sees it now, after whatever was changed. */
  const org = (person: Person, orgId: string) => ({ org: orgRecord(ctx, workspaceOf(db, person, orgId)) });
  const managed = (person: Person, orgId: string) => requireManager(workspaceOf(db, person, orgId));
  const team = (person: Person, orgId: string) => requireTeam(workspaceOf(db, person, orgId));

  /** The workspace, once it is clear that the caller may change this member. */
  function managedMember(person: Person, { id, userId }: { id: string; userId: string }) {
    const workspace = managed(person, id);
    const role = roleIn(db, workspace.id, userId);
    if (!role) throw notFound('That person isn’t a member of the workspace.');
    if (role === 'owner') throw forbidden('Nobody can change or remove the owner of a workspace.');
    if (role === 'admin') requireOwner(workspace);
    return workspace;
  }

  function setPicture(person: Person, orgId: string, dataUrl: string | null) {
    const { id } = managed(person, orgId);
    replacePicture(ctx, { table: 'orgs', id }, dataUrl);
    return org(person, id);
  }

  serve(api, workspaceEndpoints, {
    'GET /orgs': ({ person }) => ({ orgs: workspacesOf(db, person).map((found) => orgRecord(ctx, found)) }),
    'POST /orgs': ({ person, body }) => org(person, createTeam(db, person.id, body.name)),
    'GET /orgs/joinable': ({ person }) => ({
      orgs: joinableOrgs(db, person.id).map((id) => orgRecord(ctx, workspaceToJoin(db, id))),
    }),
    'POST /orgs/invites/:code/join': ({ person, params }) => org(person, joinByInvite(ctx, person.id, params.code)),
    'POST /orgs/:id/join-by-domain': ({ person, params }) => {
      joinByDomain(ctx, person.id, params.id, sendsMail(ctx));
      return org(person, params.id);
    },

    'GET /orgs/:id': ({ person, params }) => org(person, params.id),
    'PATCH /orgs/:id': ({ person, params, body: { editedFrom, ...changes } }) => {
      const workspace = managed(person, params.id);
      requireUnchanged(workspace, editedFrom);
      changeWorkspace(db, workspace, changes);
      return org(person, params.id);
    },
    'DELETE /orgs/:id': ({ person, params, body }) => {
      const workspace = requireOwner(team(person, params.id));
      if (body.confirm !== workspace.name) throw badInput(`Type “${workspace.name}” to delete the workspace.`);
      deleteWorkspace(ctx, workspace.id);
    },
    'PUT /orgs/:id/avatar': ({ person, params, body }) => setPicture(person, params.id, body.dataUrl),
    'DELETE /orgs/:id/avatar': ({ person, params }) => setPicture(person, params.id, null),

    'GET /orgs/:id/members': ({ person, params }) =>
      taggedJson({ members: membersOf(ctx, workspaceOf(db, person, params.id).id) }),
    'PATCH /orgs/:id/members/:userId': ({ person, params, body }) =>
      setMemberRole(ctx, managedMember(person, params).id, params.userId, body.role),
    'DELETE /orgs/:id/members/:userId': ({ person, params }) =>
      removeMember(ctx, managedMember(person, params).id, params.userId),
    'POST /orgs/:id/transfer': ({ person, params, body }) => {
      const { id } = requireOwner(team(person, params.id));
      transferOwnership(ctx, id, person.id, body.userId);
      return org(person, id);
    },

    'GET /orgs/:id/invites': ({ person, params }) => ({ invites: invitesOf(db, managed(person, params.id).id) }),
    'POST /orgs/:id/invites': ({ person, params, body }) => ({
      invite: createInvite(db, person, requireManager(team(person, params.id)).id, body.role),
    }),
    'POST /orgs/:id/invites/email': ({ person, params, body }) =>
      inviteByEmail(ctx, { from: person, workspace: requireManager(team(person, params.id)), ...body }),
    'DELETE /orgs/:id/invites/:code': ({ person, params }) =>
      revokeInvite(db, managed(person, params.id).id, params.code),
  });
}
