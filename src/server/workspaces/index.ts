import { domainToASCII } from 'node:url';
import { z } from 'zod';
import type { Feature } from '../core/app';
import { badInput, forbidden, notFound } from '../core/failure';
import { nameText } from '../core/name-text';
import { sendsMail } from '../mail/mail';
import { replacePicture } from '../pictures/picture';
import { createTeam } from './create';
import { createInvite, inviteByEmail, invitesOf, revokeInvite } from './invites';
import { joinableOrgs, joinByDomain, joinByInvite } from './join';
import { deleteWorkspace, removeMember } from './leave';
import { workspaceMigrations } from './schema';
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

const workspaceName = nameText
  .min(1, 'The workspace needs a name.')
  .max(80, 'The name can have at most 80 characters.');

const HOST_NAME = /^(?=.{4,253}$)([a-z0-9]([a-z0-9-]{0,61}[a-z0-9])?\.)+[a-z][a-z0-9-]*[a-z0-9]$/;

/** Domains as people type them, with an "@" or in capitals, become plain host names. */
const allowedDomains = z
  .array(z.string())
  .max(50, 'A workspace can have at most 50 domains.')
  .transform((typed, context) => {
    const domains = typed.map((text) => ({ text, host: domainToASCII(text.trim().replace(/^@/, '').toLowerCase()) }));
    const wrong = domains.find(({ host }) => !HOST_NAME.test(host));
    if (wrong) context.addIssue({ code: 'custom', message: `“${wrong.text}” isn’t an e-mail domain.` });
    return [...new Set(domains.map(({ host }) => host))];
  });

const inviteRole = z.enum(['admin', 'member']);

const orgParams = z.object({ id: z.string() });
const memberParams = z.object({ id: z.string(), userId: z.string() });
type OrgRequest = { Params: z.infer<typeof orgParams> };
type MemberRequest = { Params: z.infer<typeof memberParams> };

export const workspaces: Feature = {
  name: 'workspaces',
  migrations: workspaceMigrations,
  register(api, ctx) {
    const { db } = ctx;

    /** The workspace as the person sees it now, after whatever was changed. */
    const org = (person: { id: string }, orgId: string) => ({ org: orgRecord(ctx, workspaceOf(db, person, orgId)) });

    api.get('/orgs', ({ person }) => ({ orgs: workspacesOf(db, person).map((found) => orgRecord(ctx, found)) }));

    api.post('/orgs', { schema: { body: z.object({ name: workspaceName }) } }, ({ person, body }) =>
      org(person, createTeam(db, person.id, body.name)),
    );

    api.get('/orgs/joinable', ({ person }) => ({
      orgs: joinableOrgs(db, person.id).map((id) => orgRecord(ctx, workspaceToJoin(db, id))),
    }));

    api.post<{ Params: { code: string } }>('/orgs/invites/:code/join', ({ person, params }) =>
      org(person, joinByInvite(db, person.id, params.code)),
    );

    api.post<OrgRequest>('/orgs/:id/join-by-domain', ({ person, params }) => {
      joinByDomain(db, person.id, params.id, sendsMail(ctx));
      return org(person, params.id);
    });

    api.get<OrgRequest>('/orgs/:id', ({ person, params }) => org(person, params.id));

    api.patch(
      '/orgs/:id',
      {
        schema: {
          params: orgParams,
          body: z.object({ name: workspaceName.optional(), allowedDomains: allowedDomains.optional() }),
        },
      },
      ({ person, params, body }) => {
        const workspace = requireManager(workspaceOf(db, person, params.id));
        if (body.allowedDomains?.length) requireTeam(workspace);
        db.prepare('UPDATE orgs SET name = ?, allowed_domains = ? WHERE id = ?').run(
          body.name ?? workspace.name,
          JSON.stringify(body.allowedDomains ?? workspace.allowedDomains),
          workspace.id,
        );
        return org(person, workspace.id);
      },
    );

    api.delete(
      '/orgs/:id',
      { schema: { params: orgParams, body: z.object({ confirm: z.string() }) } },
      ({ person, params, body }, reply) => {
        const workspace = requireOwner(requireTeam(workspaceOf(db, person, params.id)));
        if (body.confirm !== workspace.name) throw badInput(`Type “${workspace.name}” to delete the workspace.`);
        deleteWorkspace(ctx, workspace.id);
        return reply.status(204).send();
      },
    );

    api.put(
      '/orgs/:id/avatar',
      { schema: { params: orgParams, body: z.object({ dataUrl: z.string() }) } },
      ({ person, params, body }) => {
        const { id } = requireManager(workspaceOf(db, person, params.id));
        replacePicture(db, { table: 'orgs', id }, body.dataUrl);
        return org(person, id);
      },
    );
    api.delete<OrgRequest>('/orgs/:id/avatar', ({ person, params }) => {
      const { id } = requireManager(workspaceOf(db, person, params.id));
      replacePicture(db, { table: 'orgs', id }, null);
      return org(person, id);
    });

    api.get<OrgRequest>('/orgs/:id/members', ({ person, params }) => ({
      members: membersOf(ctx, workspaceOf(db, person, params.id).id),
    }));

    /** The workspace, once it is clear that the caller may change this member. */
    function manageMember({ person, params }: { person: { id: string }; params: MemberRequest['Params'] }) {
      const workspace = requireManager(workspaceOf(db, person, params.id));
      const role = roleIn(db, workspace.id, params.userId);
      if (!role) throw notFound('That person isn’t a member of the workspace.');
      if (role === 'owner') throw forbidden('Nobody can change or remove the owner of a workspace.');
      if (role === 'admin') requireOwner(workspace);
      return workspace;
    }

    api.patch(
      '/orgs/:id/members/:userId',
      { schema: { params: memberParams, body: z.object({ role: inviteRole }) } },
      (request, reply) => {
        const { id } = manageMember(request);
        db.prepare('UPDATE members SET role = ? WHERE org_id = ? AND person_id = ?').run(
          request.body.role,
          id,
          request.params.userId,
        );
        return reply.status(204).send();
      },
    );
    api.delete<MemberRequest>('/orgs/:id/members/:userId', (request, reply) => {
      removeMember(ctx, manageMember(request).id, request.params.userId);
      return reply.status(204).send();
    });

    api.post(
      '/orgs/:id/transfer',
      { schema: { params: orgParams, body: z.object({ userId: z.string() }) } },
      ({ person, params, body }) => {
        const { id } = requireOwner(requireTeam(workspaceOf(db, person, params.id)));
        if (body.userId === person.id || !roleIn(db, id, body.userId)) {
          throw badInput('Choose another member of the workspace.');
        }
        const setRole = db.prepare('UPDATE members SET role = ? WHERE org_id = ? AND person_id = ?');
        db.transaction(() => {
          setRole.run('admin', id, person.id);
          setRole.run('owner', id, body.userId);
        })();
        return org(person, id);
      },
    );

    api.get<OrgRequest>('/orgs/:id/invites', ({ person, params }) => ({
      invites: invitesOf(db, requireManager(workspaceOf(db, person, params.id)).id),
    }));
    api.post(
      '/orgs/:id/invites',
      { schema: { params: orgParams, body: z.object({ role: inviteRole.default('member') }) } },
      ({ person, params, body }) => {
        const { id } = requireManager(requireTeam(workspaceOf(db, person, params.id)));
        return { invite: createInvite(db, id, body.role) };
      },
    );
    api.post(
      '/orgs/:id/invites/email',
      {
        schema: {
          params: orgParams,
          body: z.object({ emails: z.array(z.string()), role: inviteRole.default('member') }),
        },
      },
      ({ person, params, body }) => {
        const workspace = requireManager(requireTeam(workspaceOf(db, person, params.id)));
        return inviteByEmail(ctx, { from: person, workspace, ...body });
      },
    );
    api.delete<OrgRequest & { Params: { code: string } }>('/orgs/:id/invites/:code', ({ person, params }, reply) => {
      revokeInvite(db, requireManager(workspaceOf(db, person, params.id)).id, params.code);
      return reply.status(204).send();
    });
  },
};
