import type { LeaseRequest } from '../../common/api/integrations';
import { providerName } from '../../common/integration-catalog';
import type { ConnectionLease, LeaseState } from '../../common/integrations';
import type { Person, ServerContext } from '../core/app';
import type { Database } from '../core/database';
import { badInput, conflict, forbidden, notFound, sentenceFor } from '../core/failure';
import { perServer } from '../core/per-server';
import { newId } from '../core/secrets';
import { alarm } from '../core/timers';
import { transaction } from '../core/transaction';
import { updateRow } from '../core/update-row';
import { notify, settleNotices } from '../notices/notify';
import { openRoomIds, roomAccess, roomById } from '../rooms/room';
import { escapeSlack, postToSlack } from '../slack/post';
import { isManager, type Workspace } from '../workspaces/workspace-of';
import { broadcast, type ConnectionRow, connectionIn } from './connection';
import { policyOf } from './policy';

const MAX_LISTED = 300;

interface LeaseRow {
  id: string;
  org_id: string;
  connection_id: string;
  provider: string;
  owner_id: string;
  owner_name: string | null;
  requester_id: string;
  requester_name: string | null;
  reason: string;
  room_id: string | null;
  ttl_minutes: number;
  status: LeaseState;
  expires_at: number | null;
  created_at: number;
}

const SELECT = `SELECT l.*, (SELECT name FROM people WHERE id = l.owner_id) AS owner_name,
  (SELECT name FROM people WHERE id = l.requester_id) AS requester_name FROM connection_leases l`;

const leaseRecord = (row: LeaseRow): ConnectionLease => ({
  id: row.id,
  provider: row.provider,
  ownerUserId: row.owner_id,
  ownerName: row.owner_name ?? undefined,
  requesterUserId: row.requester_id,
  requesterName: row.requester_name ?? undefined,
  reason: row.reason || undefined,
  roomId: row.room_id ?? undefined,
  ttlMinutes: row.ttl_minutes,
  expiresAt: row.expires_at ?? undefined,
  status: row.status,
  createdAt: row.created_at,
});

function leaseIn(db: Database, orgId: string, id: string): LeaseRow {
  const row = db.prepare<string[], LeaseRow>(`${SELECT} WHERE l.org_id = ? AND l.id = ?`).get(orgId, id);
  if (!row) throw notFound('That lease doesn’t exist any more.');
  return row;
}

/** The person's own, and for a manager all: the open ones, then the newest of those that are over. */
export function listLeases(ctx: ServerContext, person: Person, workspace: Workspace): ConnectionLease[] {
  expireLeases(ctx);
  const open = new Set(openRoomIds(ctx.db, workspace.id, person.id));
  return ctx.db
    .prepare<[object], LeaseRow>(
      `${SELECT} WHERE l.org_id = @org AND (@all OR @person IN (l.owner_id, l.requester_id))
       ORDER BY l.status IN ('pending', 'approved') DESC, l.created_at DESC, l.rowid DESC LIMIT ${MAX_LISTED}`,
    )
    .all({ org: workspace.id, person: person.id, all: +isManager(workspace) })
    .map((row) => ({
      ...leaseRecord(row),
      ...(row.room_id && open.has(row.room_id) && { roomName: roomById(ctx.db, row.room_id)?.name }),
    }));
}

/** The connections lent to somebody for this room, the latest loan first. It goes by the time, not by the timer. */
export const leasedConnections = (db: Database, orgId: string, personId: string, roomId: string | undefined) =>
  db
    .prepare<unknown[], ConnectionRow>(
      `SELECT c.* FROM connection_leases l JOIN connections c ON c.id = l.connection_id
       WHERE l.status = 'approved' AND l.requester_id = ? AND +l.org_id = ? AND l.expires_at > ?
         AND (l.room_id IS NULL OR l.room_id = ?) ORDER BY l.rowid DESC`,
    )
    .all(personId, orgId, Date.now(), roomId ?? null);

export function requestLease(
  ctx: ServerContext,
  person: Person,
  workspace: Workspace,
  { connectionId, reason, roomId }: LeaseRequest,
): ConnectionLease {
  const { db } = ctx;
  const policy = policyOf(db, workspace.id);
  const connection = connectionIn(db, workspace.id, connectionId);
  if (!policy.allowLeasing) throw forbidden('Leasing is disabled by team policy.');
  if (connection.scope !== 'personal') throw badInput('A team connection needs no lease.');
  if (connection.person_id === person.id) throw badInput('That connection is your own.');
  if (roomId && roomAccess(db, person, roomId)?.room.org_id !== workspace.id) {
    throw badInput('This workspace has no room with that id that is open to you.');
  }
  const pending = db
    .prepare<unknown[], LeaseRow>(
      `${SELECT} WHERE l.org_id = ? AND l.status = 'pending' AND l.connection_id = ? AND l.requester_id = ?
       AND l.room_id IS ?`,
    )
    .get(workspace.id, connectionId, person.id, roomId || null);
  if (pending) return leaseRecord(pending);

  const id = newId('lease_');
  const title = `${person.name} wants your ${providerName(connection.provider)}`;
  const href = `/integrations?org=${encodeURIComponent(workspace.id)}&tab=access`;
  transaction(ctx, () => {
    db.prepare(
      `INSERT INTO connection_leases (id, org_id, connection_id, provider, owner_id, requester_id, reason, room_id,
         ttl_minutes, status, created_at)
       SELECT @id, org_id, id, provider, person_id, @person, @reason, @room, @minutes, 'pending', @now
       FROM connections WHERE id = @connectionId`,
    ).run({
      id,
      connectionId,
      reason,
      person: person.id,
      room: roomId || null,
      minutes: policy.leaseTtlMinutes,
      now: Date.now(),
    });
    const about = { roomName: workspace.name, orgId: workspace.id, subjectId: id };
    notify(ctx, [connection.person_id], { kind: 'approval', title, body: reason, href, ...about });
    broadcast(ctx, workspace.id, 'lease-requested');
  });
  const lease = leaseRecord(leaseIn(db, workspace.id, id));
  if (policy.leaseSlackNotify) {
    const text = escapeSlack(`${lease.ownerName}: ${title}${reason ? `\n${reason}` : ''}`);
    // The owner has the notice in the app anyway.
    postToSlack(ctx, `${text}\n${escapeSlack(ctx.webUrl() + href)}`).catch((error) =>
      console.warn('[server] lease ping:', sentenceFor(error)),
    );
  }
  return lease;
}

function setStatus(
  ctx: ServerContext,
  { id, org_id, connection_id }: LeaseRow,
  status: LeaseState,
  expires_at?: number,
) {
  transaction(ctx, () => {
    updateRow(ctx.db, 'connection_leases', id, { status, expires_at });
    settleNotices(ctx, id);
    if (status === 'revoked' || status === 'expired') ctx.events.emit('tools-withdrawn', org_id, connection_id);
    broadcast(ctx, org_id, 'lease-updated');
  });
  return leaseRecord(leaseIn(ctx.db, org_id, id));
}

export function decideLease(ctx: ServerContext, person: Person, orgId: string, id: string, approve: boolean) {
  const row = leaseIn(ctx.db, orgId, id);
  if (row.owner_id !== person.id) throw forbidden('Only the connection’s owner can decide about it.');
  if (row.status !== 'pending') throw conflict(`That request is ${row.status} already.`);
  if (!approve) return setStatus(ctx, row, 'denied');
  const lease = setStatus(ctx, row, 'approved', Date.now() + row.ttl_minutes * 60_000);
  expireLeases(ctx);
  return lease;
}

export function revokeLease(ctx: ServerContext, person: Person, workspace: Workspace, id: string) {
  expireLeases(ctx);
  const row = leaseIn(ctx.db, workspace.id, id);
  const isOwners = row.owner_id === person.id && row.status !== 'pending';
  if (!isOwners && row.requester_id !== person.id && !isManager(workspace)) throw forbidden();
  if (row.status !== 'pending' && row.status !== 'approved') throw conflict(`That lease is ${row.status} already.`);
  return setStatus(ctx, row, 'revoked');
}

export function revokeLeasesOf(ctx: ServerContext, connectionId: string): void {
  const open = ctx.db
    .prepare<[string], LeaseRow>(`${SELECT} WHERE l.connection_id = ? AND l.status IN ('pending', 'approved')`)
    .all(connectionId);
  for (const row of open) setStatus(ctx, row, 'revoked');
}

export function deleteLeasesOf(ctx: ServerContext, orgId: string, personId: string): void {
  const ids = ctx.db
    .prepare<string[], string>(
      'DELETE FROM connection_leases WHERE org_id = ? AND ? IN (owner_id, requester_id) RETURNING id',
    )
    .pluck()
    .all(orgId, personId);
  for (const id of ids) settleNotices(ctx, id);
  if (ids.length > 0) broadcast(ctx, orgId, 'lease-updated');
}

export const leaseClock = perServer((ctx) => alarm(ctx, () => expireLeases(ctx)));

/** Ends the leases whose stored time has passed, and sets the timer for the next. */
function expireLeases(ctx: ServerContext): void {
  const inForce = ctx.db.prepare<[], LeaseRow>(`${SELECT} WHERE l.status = 'approved'`).all();
  const now = Date.now();
  const waits = inForce.map(({ expires_at }) => expires_at! - now).filter((wait) => wait > 0);
  if (inForce.length > 0) leaseClock(ctx)(Math.min(...waits));
  for (const row of inForce) if (row.expires_at! <= now) setStatus(ctx, row, 'expired');
}
