import type { Org, OrgMember, OrgRole } from '../../common/workspaces';
import type { ServerContext } from '../core/app';
import type { Database } from '../core/database';
import { badInput, forbidden } from '../core/failure';
import { pictureUrl } from '../pictures/picture';

/** A workspace as one of its members has it. */
export interface Workspace extends Omit<Org, 'avatarUrl'> {
  pictureId: string | null;
}

interface WorkspaceRow {
  id: string;
  personal_of: string | null;
  name: string;
  picture_id: string | null;
  allowed_domains: string;
  role: OrgRole;
  member_count: number;
}

const MEMBER_COUNT = '(SELECT count(*) FROM members c WHERE c.org_id = o.id) AS member_count';
const SELECT = `SELECT o.*, m.role, ${MEMBER_COUNT}
  FROM members m JOIN orgs o ON o.id = m.org_id WHERE m.person_id = ?`;

const fromRow = (row: WorkspaceRow): Workspace => ({
  id: row.id,
  name: row.name,
  isPersonal: row.personal_of !== null,
  pictureId: row.picture_id,
  allowedDomains: JSON.parse(row.allowed_domains),
  role: row.role,
  memberCount: row.member_count,
});

/**
 * The workspace that a request means. Absent, "personal" and the id of the person's own personal workspace are one;
 * a workspace that the person isn't in is refused, whether it exists or not.
 */
export function workspaceOf(db: Database, person: { id: string }, orgId: string | null | undefined): Workspace {
  const isPersonal = !orgId || orgId === 'personal';
  const row = db
    .prepare<string[], WorkspaceRow>(`${SELECT} AND ${isPersonal ? 'o.personal_of' : 'o.id'} = ?`)
    .get(person.id, isPersonal ? person.id : orgId);
  if (!row) throw forbidden('You’re not a member of that workspace.');
  return fromRow(row);
}

/** An existing workspace as somebody would have it who joins. */
export const workspaceToJoin = (db: Database, orgId: string): Workspace =>
  fromRow(
    db
      .prepare<[string], WorkspaceRow>(`SELECT o.*, 'member' AS role, ${MEMBER_COUNT} FROM orgs o WHERE o.id = ?`)
      .get(orgId)!,
  );

/** Every workspace of the person, the personal one first. */
export const workspacesOf = (db: Database, person: { id: string }): Workspace[] =>
  db
    .prepare<string[], WorkspaceRow>(`${SELECT} ORDER BY o.personal_of IS NULL, o.created_at, o.id`)
    .all(person.id)
    .map(fromRow);

export const isManager = ({ role }: { role: OrgRole | null }) => role === 'owner' || role === 'admin';

export function requireManager(workspace: Workspace): Workspace {
  if (!isManager(workspace)) throw forbidden('Only owners and admins of the workspace can do that.');
  return workspace;
}

export function requireOwner(workspace: Workspace): Workspace {
  if (workspace.role !== 'owner') throw forbidden('Only the owner of the workspace can do that.');
  return workspace;
}

export function requireTeam(workspace: Workspace): Workspace {
  if (workspace.isPersonal) throw badInput('Your personal workspace is yours alone. Create a team for that.');
  return workspace;
}

export const orgRecord = (ctx: ServerContext, workspace: Workspace): Org => ({
  id: workspace.id,
  name: workspace.name,
  isPersonal: workspace.isPersonal,
  avatarUrl: pictureUrl(ctx, workspace.pictureId),
  allowedDomains: workspace.allowedDomains,
  role: workspace.role,
  memberCount: workspace.memberCount,
});

/** The people of a workspace: its owner, then admins, then members, each in the order in which they came. */
export const membersOf = (ctx: ServerContext, orgId: string): OrgMember[] =>
  ctx.db
    .prepare<[string], Omit<OrgMember, 'avatarUrl'> & { pictureId: string | null }>(
      `SELECT p.id AS userId, p.name, p.email, m.role, p.picture_id AS pictureId
       FROM members m JOIN people p ON p.id = m.person_id WHERE m.org_id = ?
       ORDER BY CASE m.role WHEN 'owner' THEN 0 WHEN 'admin' THEN 1 ELSE 2 END, m.joined_at, p.id`,
    )
    .all(orgId)
    .map(({ pictureId, ...member }) => ({ ...member, avatarUrl: pictureUrl(ctx, pictureId) }));

/** Its owner and admins. */
export const managersOf = (ctx: ServerContext, orgId: string): string[] =>
  membersOf(ctx, orgId)
    .filter(isManager)
    .map(({ userId }) => userId);

/** What somebody is in a workspace; null for everyone outside it. */
export function roleIn(db: Database, orgId: string, personId: string): OrgRole | null {
  const row = db
    .prepare<string[], { role: OrgRole }>('SELECT role FROM members WHERE org_id = ? AND person_id = ?')
    .get(orgId, personId);
  return row?.role ?? null;
}
