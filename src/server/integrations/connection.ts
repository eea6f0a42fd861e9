import { isHostOfApp } from '../../common/integration-catalog';
import type { CallRoute, ConnectionScope, TeamAccess } from '../../common/integrations';
import type { ServerContext } from '../core/app';
import type { Database } from '../core/database';
import { forbidden, notFound } from '../core/failure';
import { insertRow } from '../core/insert-row';
import { keyHint, newId } from '../core/secrets';
import { afterCommit } from '../core/transaction';
import { updateRow } from '../core/update-row';
import { workspaceRoom } from '../workspaces/leave';
import { noteChange } from '../workspaces/recent-change';
import { isManager, type Workspace } from '../workspaces/workspace-of';
import type { OauthState } from './outside/oauth';

export interface ConnectionRow {
  id: string;
  org_id: string;
  provider: string;
  scope: ConnectionScope;
  person_id: string;
  label: string;
  host: string;
  secret: string;
  version: number;
  token_hint: string;
  team_access: TeamAccess;
  reviewed: number;
  health: 'healthy' | 'error' | 'unknown';
  last_error: string | null;
  checked_at: number | null;
  expires_at: number | null;
  created_at: number;
}

/** What is sealed of a connection: a pasted token, empty for a server without a sign-in, or the state of an OAuth one. */
export type ConnectionSecret = { url: string; header: string } & ({ token: string } | { oauth: OauthState });

export const sealedColumns = ({ secrets }: ServerContext, secret: ConnectionSecret) => ({
  secret: secrets.seal(JSON.stringify(secret)),
  token_hint: !('token' in secret) ? 'OAuth' : secret.token ? keyHint(secret.token) : 'No key',
});

/** Null when the server's key file was lost. */
export const secretOf = ({ secrets }: ServerContext, row: ConnectionRow): ConnectionSecret | null =>
  JSON.parse(secrets.open(row.secret) ?? 'null');

export const personName = (db: Database, id: string) =>
  db.prepare<[string], string>('SELECT name FROM people WHERE id = ?').pluck().get(id);

/** A custom server may call itself anything, so its host goes along. */
export const routeOf = (db: Database, { provider, label, host, scope, person_id }: ConnectionRow): CallRoute => ({
  connector: isHostOfApp(provider, host) ? label : `${label} (${host})`,
  account: scope === 'org' ? 'the team’s account' : `${personName(db, person_id) ?? 'somebody'}’s account`,
});

export const connectionById = (db: Database, id: string) =>
  db.prepare<[string], ConnectionRow>('SELECT * FROM connections WHERE id = ?').get(id);

/** Undefined once the connection was removed. */
export function routeOfConnection(db: Database, id: string): CallRoute | undefined {
  const row = connectionById(db, id);
  return row && routeOf(db, row);
}

export function connectionIn(db: Database, orgId: string, id: string): ConnectionRow {
  const row = connectionById(db, id);
  if (row?.org_id !== orgId) throw notFound('That connection doesn’t exist any more.');
  return row;
}

/** A connection that the person may test, rotate and delete. */
export function connectionToKeep(db: Database, person: { id: string }, workspace: Workspace, id: string) {
  const row = connectionIn(db, workspace.id, id);
  if (isManager(workspace) || (row.scope === 'personal' && row.person_id === person.id)) return row;
  throw forbidden('Only admins can change a connection that isn’t their own.');
}

/** The team's connections and the person's own, oldest first. */
export const connectionsFor = (db: Database, orgId: string, personId: string) =>
  db
    .prepare<string[], ConnectionRow>(
      "SELECT * FROM connections WHERE org_id = ? AND (scope = 'org' OR person_id = ?) ORDER BY rowid",
    )
    .all(orgId, personId);

export const customConnectionsIn = (db: Database, orgId: string) =>
  db.prepare<[string], ConnectionRow>("SELECT * FROM connections WHERE org_id = ? AND provider = 'custom'").all(orgId);

export const connectionIdsIn = (db: Database, orgId: string) =>
  db.prepare<[string], string>('SELECT id FROM connections WHERE org_id = ?').pluck().all(orgId);

export type NewConnectionRow = Pick<
  ConnectionRow,
  'org_id' | 'provider' | 'scope' | 'person_id' | 'label' | 'expires_at'
>;

export function insertConnection(ctx: ServerContext, row: NewConnectionRow, secret: ConnectionSecret): ConnectionRow {
  return insertRow<ConnectionRow>(ctx.db, 'connections', {
    ...row,
    ...sealedColumns(ctx, secret),
    id: newId('conn_'),
    host: new URL(secret.url).hostname,
    created_at: Date.now(),
  });
}

export const updateConnection = (db: Database, id: string, changes: Partial<ConnectionRow>) =>
  updateRow(db, 'connections', id, changes);

export const deleteConnection = (db: Database, id: string) =>
  db.prepare('DELETE FROM connections WHERE id = ?').run(id);

/** Has the workspace's open screens load again. */
export function broadcast(
  ctx: ServerContext,
  orgId: string,
  event: 'integration-status' | 'lease-requested' | 'lease-updated',
): void {
  afterCommit(ctx, () => {
    noteChange(ctx, orgId);
    ctx.io.to(workspaceRoom(orgId)).emit(event, { orgId });
  });
}

const NOT_SENT = 'so it wasn’t sent.';
export const REMOVED = `The connection that this was held for was removed, ${NOT_SENT}`;
export const MOVED = `The connection that this was held for leads to another server now, ${NOT_SENT}`;

/** Why what was held for a connection as `row` has it can't go through it any more. */
export function whyVoid(ctx: ServerContext, row: ConnectionRow): string | undefined {
  const now = connectionById(ctx.db, row.id);
  if (!now) return REMOVED;
  return secretOf(ctx, now)?.url === secretOf(ctx, row)?.url ? undefined : MOVED;
}

/** Whether the connection is still there with the credential that `row` had. */
export const isCurrent = (db: Database, row: ConnectionRow) => connectionById(db, row.id)?.version === row.version;

export function setHealth(ctx: ServerContext, row: ConnectionRow, error: string | null): void {
  if (!isCurrent(ctx.db, row)) return;
  updateConnection(ctx.db, row.id, { health: error ? 'error' : 'healthy', last_error: error, checked_at: Date.now() });
  broadcast(ctx, row.org_id, 'integration-status');
}
