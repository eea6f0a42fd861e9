import type { LeaseRequest } from '../../common/api/integrations';
import { providerName } from '../../common/integration-catalog';
import type { ConnectionLease, LeaseState } from '../../common/integrations';
import type { Person, ServerContext } from '../core/app';
import type { Database } from '../core/database';
import { badInput, conflict, forbidden, notFound, sentenceFor } from '../core/failure';
import { insertRow } from '../core/insert-row';
import { jsonRecord } from '../core/json-record';
import { perServer } from '../core/per-server';
import { newId } from '../core/secrets';
import { alarm } from '../core/timers';
import { transaction } from '../core/transaction';
import { updateRow } from '../core/update-row';
import { notify, settleNotices } from '../notices/notify';
import { openRoomIds, roomAccess, roomById } from '../rooms/room';
import { escapeSlack, openNuvra, postToSlack } from '../slack/post';
import { isManager, type Workspace } from '../workspaces/workspace-of';
import { broadcast, type ConnectionRow, connectionIn } from './connection';
import { policyOf } from './policy';

const MAX_LISTED = 300;

const AS_RECORD = jsonRecord<ConnectionLease>({
  id: 'id',
  provider: 'provider',
  ownerUserId: 'owner_id',
  ownerName: '(SELECT name FROM people WHERE id = owner_id)',
  requesterUserId: 'requester_id',
  requesterName: '(SELECT name FROM people WHERE id = requester_id)',
  reason: "nullif(reason, '')",
  roomId: 'room_id',
  // Only for those who may open the room.
  roomName: null,
  ttlMinutes: 'ttl_minutes',
  expiresAt: 'expires_at',
  status: 'status',
  createdAt: 'created_at',
});

const hrefIn = (orgId: string) => `/integrations?org=${encodeURIComponent(orgId)}&tab=access`;

const leasesWhere = (db: Database, where: string, params: object = {}): ConnectionLease[] =>
  db
    .prepare<[object], string>(`SELECT ${AS_RECORD} FROM connection_leases WHERE ${where}`)
    .pluck()
    .all(params)
    .map((json) => JSON.parse(json));

function leaseIn(db: Database, orgId: string, id: string): ConnectionLease {
  const [lease] = leasesWhere(db, 'org_id = @orgId AND id = @id', { orgId, id });
  if (!lease) throw notFound('That lease doesn’t exist any more.');
  return lease;
}

/** The person's own, and for a manager all: the open ones, then the newest of those that are over. */
export function listLeases(ctx: ServerContext, person: Person, workspace: Workspace): ConnectionLease[] {
  expireLeases(ctx);
  const open = new Set(openRoomIds(ctx.db, workspace.id, person.id));
  const seen = `org_id = @org AND (@all OR @person IN (owner_id, requester_id))
    ORDER BY status IN ('pending', 'approved') DESC, created_at DESC, rowid DESC LIMIT ${MAX_LISTED}`;
  const leases = leasesWhere(ctx.db, seen, { org: workspace.id, person: person.id, all: +isManager(workspace) });
  const nameOf = (roomId = '') => (open.has(roomId) ? roomById(ctx.db, roomId)?.name : undefined);
  return leases.map((lease) => ({ ...lease, roomName: nameOf(lease.roomId) }));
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
  const isSame = "status = 'pending' AND connection_id = @connectionId AND requester_id = @person AND room_id IS @room";
  const [pending] = leasesWhere(db, isSame, { connectionId, person: person.id, room: roomId || null });
  if (pending) return pending;

  const { provider, person_id: owner_id } = connection;
  const id = newId('lease_');
  const title = `${person.name} wants your ${providerName(provider)}`;
  const href = hrefIn(workspace.id);
  transaction(ctx, () => {
    const lent = { org_id: workspace.id, connection_id: connectionId, provider, owner_id };
    const asked = { requester_id: person.id, reason, room_id: roomId || null, ttl_minutes: policy.leaseTtlMinutes };
    insertRow(db, 'connection_leases', { id, ...lent, ...asked, status: 'pending', created_at: Date.now() });
    const about = { roomName: workspace.name, orgId: workspace.id, subjectId: id };
    notify(ctx, [owner_id], { kind: 'approval', title, body: reason, href, ...about });
    broadcast(ctx, workspace.id, 'lease-requested');
  });
  const lease = leaseIn(db, workspace.id, id);
  if (policy.leaseSlackNotify) {
    const text = escapeSlack(`${lease.ownerName}: ${title}${reason ? `\n${reason}` : ''}`);
    // The owner has the notice in the app anyway.
    postToSlack(ctx, `${text}\n${openNuvra(ctx, href)}`).catch((error) =>
      console.warn('[server] lease ping:', sentenceFor(error)),
    );
  }
  return lease;
}

function setStatus(ctx: ServerContext, { id }: ConnectionLease, status: LeaseState, expires_at?: number) {
  const { org_id, connection_id } = ctx.db
    .prepare<[string], { org_id: string; connection_id: string }>('SELECT * FROM connection_leases WHERE id = ?')
    .get(id)!;
  transaction(ctx, () => {
    updateRow(ctx.db, 'connection_leases', id, { status, expires_at });
    settleNotices(ctx, id);
    if (status === 'revoked' || status === 'expired') ctx.events.emit('tools-withdrawn', org_id, connection_id);
    broadcast(ctx, org_id, 'lease-updated');
  });
  return leaseIn(ctx.db, org_id, id);
}

const tellBorrower = (ctx: ServerContext, orgId: string, lease: ConnectionLease, title: string, body = '') =>
  notify(ctx, [lease.requesterUserId], { kind: 'event', title, body, href: hrefIn(orgId), orgId });

export function decideLease(ctx: ServerContext, person: Person, orgId: string, id: string, approve: boolean) {
  const lease = leaseIn(ctx.db, orgId, id);
  if (lease.ownerUserId !== person.id) throw forbidden('Only the connection’s owner can decide about it.');
  if (lease.status !== 'pending') throw conflict(`That request is ${lease.status} already.`);
  const { ownerName, ttlMinutes } = lease;
  const what = `you their ${providerName(lease.provider)}`;
  if (!approve) {
    tellBorrower(ctx, orgId, lease, `${ownerName} doesn’t lend ${what}`);
    return setStatus(ctx, lease, 'denied');
  }
  const approved = setStatus(ctx, lease, 'approved', Date.now() + ttlMinutes * 60_000);
  tellBorrower(ctx, orgId, lease, `${ownerName} lends ${what}`, `Your agents have it for ${ttlMinutes} minutes.`);
  expireLeases(ctx);
  return approved;
}

export function revokeLease(ctx: ServerContext, person: Person, workspace: Workspace, id: string) {
  expireLeases(ctx);
  const lease = leaseIn(ctx.db, workspace.id, id);
  const isOwners = lease.ownerUserId === person.id && lease.status !== 'pending';
  if (!isOwners && lease.requesterUserId !== person.id && !isManager(workspace)) throw forbidden();
  if (lease.status !== 'pending' && lease.status !== 'approved')
    throw conflict(`That lease is ${lease.status} already.`);
  return setStatus(ctx, lease, 'revoked');
}

export function revokeLeasesOf(ctx: ServerContext, connectionId: string): void {
  const open = "connection_id = @connectionId AND status IN ('pending', 'approved')";
  for (const lease of leasesWhere(ctx.db, open, { connectionId })) setStatus(ctx, lease, 'revoked');
}

/** For somebody who has left. Whoever works with an account of theirs is told that it is gone. */
export function deleteLeasesOf(ctx: ServerContext, orgId: string, personId: string): void {
  const lent = "org_id = @orgId AND owner_id = @personId AND status = 'approved'";
  for (const lease of leasesWhere(ctx.db, lent, { orgId, personId })) {
    const title = `${lease.ownerName}’s ${providerName(lease.provider)} isn’t lent to you any more`;
    tellBorrower(ctx, orgId, lease, title, 'They have left the workspace.');
  }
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
  const inForce = leasesWhere(ctx.db, "status = 'approved'");
  const now = Date.now();
  const waits = inForce.map(({ expiresAt }) => expiresAt! - now).filter((wait) => wait > 0);
  if (inForce.length > 0) leaseClock(ctx)(Math.min(...waits));
  for (const lease of inForce) if (lease.expiresAt! <= now) setStatus(ctx, lease, 'expired');
}
