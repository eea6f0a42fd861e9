/*
 * Makes, lists and withdraws the codes that let people into a workspace. An invite by e-mail is an
 * ordinary one with its address noted, made just before its mail is composed, as the link needs
 * the code. An invite counts as open while `used_by` is null; joining sets that elsewhere.
 */
import type { InviteEmailResult, OrgInvite } from '../../common/workspaces';
import type { Person, ServerContext } from '../core/app';
import type { Database } from '../core/database';
import { insertRow } from '../core/insert-row';
import { newCode } from '../core/secrets';
import { mailInvites } from '../mail/mail';
import type { Workspace } from './workspace-of';

type InviteRole = OrgInvite['role'];

/** Invites that still let somebody in, newest first. */
export const invitesOf = (db: Database, orgId: string): OrgInvite[] =>
  db
    .prepare<[string], OrgInvite>(
      'SELECT code, role, email FROM org_invites WHERE org_id = ? AND used_by IS NULL ORDER BY created_at DESC, rowid DESC',
    )
    .all(orgId);

export function createInvite(
  db: Database,
  maker: Person,
  orgId: string,
  role: InviteRole,
  email: string | null = null,
): OrgInvite {
  const code = newCode();
  // joinByInvite compares `created_at` with the time of a removal or demotion, to tell whether the
  // invite is older than that.
  insertRow(db, 'org_invites', { code, org_id: orgId, role, email, created_by: maker.id, created_at: Date.now() });
  return { code, role, email };
}

/**
 * The workspace is part of the condition, so a code of another one deletes nothing.
 */
export const revokeInvite = (db: Database, orgId: string, code: string) =>
  db.prepare('DELETE FROM org_invites WHERE org_id = ? AND code = ?').run(orgId, code);

/** Invites end with their maker's right to invite, or that person could come back under another account. */
export const revokeInvitesBy = (db: Database, orgId: string, personId: string) =>
  db.prepare('DELETE FROM org_invites WHERE org_id = ? AND created_by = ? AND used_by IS NULL').run(orgId, personId);

export function inviteByEmail(
  ctx: ServerContext,
  { from, workspace, emails, role }: { from: Person; workspace: Workspace; emails: string[]; role: InviteRole },
): Promise<InviteEmailResult> {
  const { db } = ctx;
  // Compares the address exactly as given, so capitals have to match what is stored in `people`.
  const isMember = db.prepare<string[], unknown>(
    'SELECT 1 FROM members m JOIN people p ON p.id = m.person_id WHERE m.org_id = ? AND p.email = ?',
  );
  // Runs for an address and answers with either a refusal, for which no invite is made, or the
  // mail together with a way to take its invite back.
  return mailInvites(ctx, from, emails, (email) => {
    if (isMember.get(workspace.id, email)) return { refusal: 'Is a member already' };
    const { code } = createInvite(db, from, workspace.id, role, email);
    return {
      undo: () => revokeInvite(db, workspace.id, code),
      mail: {
        subject: `${from.name} invites you to ${workspace.name} on Nuvra`,
        text: `${from.name} invites you to work together in ${workspace.name}.\n\nJoin here:\n${ctx.webUrl()}/org-invite/${code}`,
      },
    };
  });
}
