/*
 * Lets people into workspaces, by the domain of their confirmed address or by an invite. Both ways
 * first check what the person may do and then end in the same insert, which also announces the new
 * role. Removals and demotions leave times behind that decide whether an older invite still
 * counts. A removal shuts the way by domain until a newer invite has brought the person back.
 */
import type { OrgRole } from '../../common/workspaces';
import type { ServerContext } from '../core/app';
import type { Database } from '../core/database';
import { forbidden, notFound } from '../core/failure';
import { transaction } from '../core/transaction';
import { roleIn } from './workspace-of';

/** Makes somebody a member. Who is one already keeps the higher role. */
function join(ctx: ServerContext, orgId: string, personId: string, role: OrgRole): void {
  const { db } = ctx;
  transaction(ctx, () => {
    // Clears the removal and keeps its time as `demoted_at` of the new membership. Someone removed
    // at 100 who returns as a member with an invite from 150 thus can't become admin with one from
    // 90.
    const removal = db
      .prepare<string[], { at: number }>('DELETE FROM removals WHERE org_id = ? AND person_id = ? RETURNING at')
      .get(orgId, personId);
    // For someone already there, the conflict clause only turns a member into an admin. Owners and
    // admins stay as they are, and so do `joined_at` and `demoted_at`.
    db.prepare(
      `INSERT INTO members (org_id, person_id, role, joined_at, demoted_at) VALUES (?, ?, ?, ?, ?)
       ON CONFLICT DO UPDATE SET role = 'admin' WHERE role = 'member' AND excluded.role = 'admin'`,
    ).run(orgId, personId, role, Date.now(), removal?.at ?? null);
    ctx.events.emit('role-changed', personId);
  });
}

/** The teams whose domains hold the person's confirmed address, and which the person may still join. */
export function joinableOrgs(db: Database, personId: string): string[] {
  return db
    .prepare<string[], { id: string }>(
      `SELECT o.id FROM people p, orgs o, json_each(o.allowed_domains) d
       WHERE p.id = ? AND p.email_confirmed_at IS NOT NULL AND o.personal_of IS NULL
         AND d.value = substr(p.email, instr(p.email, '@') + 1)
         AND NOT EXISTS (SELECT 1 FROM members m WHERE m.org_id = o.id AND m.person_id = p.id)
         AND NOT EXISTS (SELECT 1 FROM removals r WHERE r.org_id = o.id AND r.person_id = p.id)
       ORDER BY o.name`,
    )
    .all(personId)
    .map(({ id }) => id);
}

/** Whether any team lets in the people of this address's domain. */
export const isAllowedDomain = (db: Database, email: string) =>
  db
    .prepare('SELECT 1 FROM orgs o, json_each(o.allowed_domains) d WHERE o.personal_of IS NULL AND d.value = ?')
    .get(email.slice(email.indexOf('@') + 1)) !== undefined;

export function joinAllByDomain(ctx: ServerContext, personId: string): void {
  for (const orgId of joinableOrgs(ctx.db, personId)) join(ctx, orgId, personId, 'member');
}

export function joinByDomain(ctx: ServerContext, personId: string, orgId: string, canConfirm: boolean): void {
  const { db } = ctx;
  // Members leave here without an error, since joinableOrgs leaves out their workspace and the
  // check below would refuse them.
  if (roleIn(db, orgId, personId)) return;
  const person = db
    .prepare<[string], { email_confirmed_at: number | null }>('SELECT email_confirmed_at FROM people WHERE id = ?')
    .get(personId);
  if (!person?.email_confirmed_at) {
    throw forbidden(
      canConfirm
        ? 'Confirm your e-mail address first: open “Manage account” in your profile.'
        : 'This server sends no e-mail, so nobody’s address can be confirmed. Ask for an invite instead.',
    );
  }
  // Asks the same list that joinAllByDomain works from, so personal workspaces and those the
  // person was removed from are refused here, too.
  if (!joinableOrgs(db, personId).includes(orgId)) throw forbidden('That workspace isn’t open to your e-mail address.');
  join(ctx, orgId, personId, 'member');
}

export interface InviteRow {
  code: string;
  org_id: string;
  role: 'admin' | 'member';
  email: string | null;
  used_by: string | null;
  created_at: number;
}

/**
 * Only finds the row. Whether it has been used or is too old for this person is for joinByInvite
 * to decide.
 */
export function inviteByCode(db: Database, code: string): InviteRow {
  const invite = db.prepare<[string], InviteRow>('SELECT * FROM org_invites WHERE code = ?').get(code);
  if (!invite) throw notFound('This invite isn’t valid any more. Ask for a new one.');
  return invite;
}

/** Joins with an invite and says which workspace it was for. Joining twice changes nothing. */
export function joinByInvite(ctx: ServerContext, personId: string, code: string): string {
  const { db } = ctx;
  return transaction(ctx, () => {
    const invite = inviteByCode(db, code);
    const orgId = invite.org_id;
    const role = roleIn(db, orgId, personId);
    // Only a member with an admin invite can gain something. For a person without a role this is
    // true as well, which is why `role` is asked first below.
    const gainsNothing = role !== 'member' || invite.role === 'member';
    const wasDemotedSince = db
      .prepare('SELECT 1 FROM members WHERE org_id = ? AND person_id = ? AND demoted_at >= ?')
      .get(orgId, personId, invite.created_at);
    // Whoever is in already gets the workspace's id instead of an error, even with a used invite,
    // so opening the link again does no harm. From here on the person is either new or a member
    // about to become admin.
    if (role && (gainsNothing || invite.used_by || wasDemotedSince)) return orgId;
    if (invite.used_by) {
      throw forbidden('This invite has been used already. Ask for a new one.');
    }
    const removal = db
      .prepare<string[], { at: number }>('SELECT at FROM removals WHERE org_id = ? AND person_id = ?')
      .get(orgId, personId);
    // An invite from the same millisecond counts as older: after a removal at 100, one made at 100
    // is refused and one made at 101 works. This has to come before `join`, which deletes the
    // removal.
    if (removal && removal.at >= invite.created_at) {
      throw forbidden('You were removed from this workspace. Ask for a new invite.');
    }
    join(ctx, orgId, personId, invite.role);
    // A mailed one goes out again where nobody knows whether it has arrived.
    db.prepare(
      'UPDATE org_invites SET used_by = ? WHERE org_id = ? AND email = ? AND role = ? AND used_by IS NULL',
    ).run(personId, orgId, invite.email, invite.role);
    return orgId;
  });
}
