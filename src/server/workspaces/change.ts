import type { OrgRole } from '../../common/workspaces';
import type { ServerContext } from '../core/app';
import type { Database } from '../core/database';
import { badInput } from '../core/failure';
import { transaction } from '../core/transaction';
import { readDomains } from './domains';
import { revokeInvitesBy } from './invites';
import { requireTeam, roleIn, type Workspace } from './workspace-of';

export function changeWorkspace(
  db: Database,
  workspace: Workspace,
  change: { name?: string; allowedDomains?: string[] },
): void {
  const domains = change.allowedDomains && readDomains(change.allowedDomains);
  if (domains?.length) requireTeam(workspace);
  db.prepare('UPDATE orgs SET name = ?, allowed_domains = ? WHERE id = ?').run(
    change.name ?? workspace.name,
    JSON.stringify(domains ?? workspace.allowedDomains),
    workspace.id,
  );
}

export function setMemberRole(ctx: ServerContext, orgId: string, personId: string, role: OrgRole): void {
  const { db } = ctx;
  db.prepare(
    `UPDATE members SET role = @role, demoted_at = iif(role = 'admin' AND @role = 'member', @now, demoted_at)
     WHERE org_id = @orgId AND person_id = @personId`,
  ).run({ role, orgId, personId, now: Date.now() });
  if (role === 'member') revokeInvitesBy(db, orgId, personId);
  ctx.events.emit('role-changed', personId);
}

/** The former owner stays as an admin. */
export function transferOwnership(ctx: ServerContext, orgId: string, ownerId: string, nextOwnerId: string): void {
  const { db } = ctx;
  if (nextOwnerId === ownerId || !roleIn(db, orgId, nextOwnerId))
    throw badInput('Choose another member of the workspace.');
  transaction(ctx, () => {
    setMemberRole(ctx, orgId, ownerId, 'admin');
    setMemberRole(ctx, orgId, nextOwnerId, 'owner');
  });
}
