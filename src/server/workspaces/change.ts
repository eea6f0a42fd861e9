/*
 * Changes a workspace's name and allowed e-mail domains, a member's role, and who owns it. Domains
 * and the next owner are checked before the first write, so refused input changes nothing. A
 * transfer is two role changes in one transaction, each following the same rules for demotion,
 * invites and events.
 */
import { domainToASCII } from 'node:url';
import type { OrgRole } from '../../common/workspaces';
import type { ServerContext } from '../core/app';
import type { Database } from '../core/database';
import { badInput } from '../core/failure';
import { transaction } from '../core/transaction';
import { updateRow } from '../core/update-row';
import { revokeInvitesBy } from './invites';
import { requireTeam, roleIn, type Workspace } from './workspace-of';

const HOST_NAME = /^(?=.{4,253}$)([a-z0-9]([a-z0-9-]{0,61}[a-z0-9])?\.)+[a-z][a-z0-9-]*[a-z0-9]$/;

/** Domains as people type them, with an "@" or in capitals, become plain host names. */
function readDomains(typed: string[]): string[] {
  const hosts = typed.map((text) => {
    const host = domainToASCII(text.trim().replace(/^@/, '').toLowerCase());
    const shown = text.length > 80 ? `${text.slice(0, 80)}…` : text;
    if (!HOST_NAME.test(host)) throw badInput(`“${shown}” isn’t an e-mail domain.`);
    return host;
  });
  return [...new Set(hosts)];
}

export function changeWorkspace(
  db: Database,
  workspace: Workspace,
  change: { name?: string; allowedDomains?: string[] },
): void {
  const domains = change.allowedDomains && readDomains(change.allowedDomains);
  // An empty list skips this check and is stored as “[]”.
  if (domains?.length) requireTeam(workspace);
  updateRow(db, 'orgs', workspace.id, { name: change.name, allowed_domains: domains && JSON.stringify(domains) });
}

export function setMemberRole(ctx: ServerContext, orgId: string, personId: string, role: OrgRole): void {
  const { db } = ctx;
  // On the right-hand side `role` is still the old one, so only the step from admin to member sets
  // the time. joinByInvite reads it to keep older admin invites from undoing the demotion.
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
