/*
 * Describes the requests about workspaces, their members and their invites, with Zod schemas for
 * the bodies and types for the answers. Name and role are defined once and reused, so a rename
 * keeps to the same limits as a new workspace. Entries without an `answer` declare no content for
 * the reply.
 */
import { z } from 'zod';
import { nameText } from '../name-text';
import type { InviteEmailResult, Org, OrgInvite, OrgMember } from '../workspaces';
import { editedFrom } from './edited-from';
import { answer, type Endpoints } from './endpoint';
import { pictureText } from './file-text';

const workspaceName = nameText
  .min(1, 'The workspace needs a name.')
  .max(80, 'The name can have at most 80 characters.');

const allowedDomains = z.array(z.string()).max(50, 'A workspace can have at most 50 domains.');
/**
 * `partial` lets a patch carry the name, the domains or neither; `editedFrom` comes after it and
 * keeps its own terms.
 */
const workspacePatch = z.object({ name: workspaceName, allowedDomains }).partial().extend(editedFrom);
export type WorkspacePatch = z.input<typeof workspacePatch>;

/**
 * There is no "owner" here, so neither a role change nor an invite can carry it. Invites fall back
 * to "member", while a role change must name its role.
 */
const role = z.enum(['admin', 'member']);

/** The workspace as the person sees it after the request. */
const org = answer<{ org: Org }>();

export const workspaceEndpoints = {
  'GET /orgs': { answer: answer<{ orgs: Org[] }>() },
  'POST /orgs': { body: z.object({ name: workspaceName }), answer: org },
  'GET /orgs/joinable': { answer: answer<{ orgs: Org[] }>() },
  'POST /orgs/invites/:code/join': { answer: org },
  'POST /orgs/:id/join-by-domain': { answer: org },

  'GET /orgs/:id': { answer: org },
  'PATCH /orgs/:id': { body: workspacePatch, answer: org },
  // `confirm` is the workspace's name as the person typed it.
  'DELETE /orgs/:id': { body: z.object({ confirm: z.string() }) },
  'PUT /orgs/:id/avatar': { body: z.object({ dataUrl: pictureText }), answer: org },
  'DELETE /orgs/:id/avatar': { answer: org },

  'GET /orgs/:id/members': { answer: answer<{ members: OrgMember[] }>() },
  'PATCH /orgs/:id/members/:userId': { body: z.object({ role }) },
  'DELETE /orgs/:id/members/:userId': {},
  'POST /orgs/:id/transfer': { body: z.object({ userId: z.string() }), answer: org },

  'GET /orgs/:id/invites': { answer: answer<{ invites: OrgInvite[] }>() },
  'POST /orgs/:id/invites': {
    body: z.object({ role: role.default('member') }),
    answer: answer<{ invite: OrgInvite }>(),
  },
  'POST /orgs/:id/invites/email': {
    body: z.object({ emails: z.array(z.string()), role: role.default('member') }),
    answer: answer<InviteEmailResult>(),
  },
  'DELETE /orgs/:id/invites/:code': {},
} satisfies Endpoints;
