import type { AuditOutcome, IntegrationAuditEntry } from '../../common/integrations';
import type { Database } from '../core/database';
import { insertRow } from '../core/insert-row';
import type { Log } from '../core/log-export';
import { openRoomIds } from '../rooms/room';

const MAX_LISTED = 500;
const EXPORT_PAGE = 500;

export type NewAuditEntry = Omit<IntegrationAuditEntry, 'id' | 'createdAt'>;

/** Answers the entry's number. It never holds a call's arguments or its result. */
export const addAuditEntry = (db: Database, orgId: string, entry: NewAuditEntry) =>
  insertRow<{ seq: number; org_id: string; body: string }>(db, 'integration_audit', {
    org_id: orgId,
    body: JSON.stringify({ ...entry, createdAt: Date.now() }),
  }).seq;

export const setAuditOutcome = (db: Database, seq: number, outcome: AuditOutcome, error?: string) =>
  db
    .prepare('UPDATE integration_audit SET body = json_patch(body, ?) WHERE seq = ?')
    .run(JSON.stringify({ outcome, error: error ?? null }), seq);

/** Remembers for as long as `decision` is open that this entry's call waits, in case the server goes down meanwhile. */
export async function whileWaiting<T>(db: Database, seq: number, decision: () => Promise<T>): Promise<T> {
  insertRow(db, 'integration_waits', { seq });
  try {
    return await decision();
  } finally {
    db.prepare('DELETE FROM integration_waits WHERE seq = ?').run(seq);
  }
}

/** Gives the calls that waited when the server went down the entry that says how they ended. */
export function endLostWaits(db: Database): void {
  const ending = { outcome: 'blocked', error: 'The server was restarted while this waited.', createdAt: Date.now() };
  db.transaction(() => {
    db.prepare(
      `INSERT INTO integration_audit (org_id, body) SELECT org_id, json_patch(body, ?) FROM integration_audit
       WHERE seq IN (SELECT seq FROM integration_waits) ORDER BY seq`,
    ).run(JSON.stringify(ending));
    db.prepare('DELETE FROM integration_waits').run();
  })();
}

/** Newest first, each entry as JSON. A place is named where the person may open it. */
const pageOf = (db: Database, orgId: string, personId: string, limit: number, before = Number.MAX_SAFE_INTEGER) =>
  db
    .prepare<[object], string>(
      `SELECT json_patch(json_set(body, '$.id', CAST(seq AS TEXT)), json_object('placeName', coalesce(
           (SELECT name FROM rooms WHERE id = body ->> '$.roomId' AND id IN (SELECT value FROM json_each(@open))),
           (SELECT title FROM issues WHERE id = body ->> '$.issueId'),
           (SELECT title FROM swarms WHERE id = body ->> '$.swarmId')
         ))) FROM integration_audit
       WHERE org_id = @orgId AND seq < @before ORDER BY seq DESC LIMIT @limit`,
    )
    .pluck()
    .all({ orgId, before, limit, open: JSON.stringify(openRoomIds(db, orgId, personId)) });

const entryOf = (json: string): IntegrationAuditEntry => JSON.parse(json);

export const listAudit = (db: Database, orgId: string, personId: string) =>
  pageOf(db, orgId, personId, MAX_LISTED).map(entryOf);

const COLUMNS = [
  ...['id', 'createdAt', 'tool', 'write', 'outcome', 'error', 'userName', 'credentialSource', 'connectionScope'],
  ...['connector', 'account', 'placeName', 'roomId', 'issueId', 'swarmId'],
  ...['automationId', 'automationRunId', 'automationName'],
] as (keyof IntegrationAuditEntry)[];

export const auditLog = (db: Database, orgId: string, personId: string): Log => ({
  name: 'integration-audit',
  columns: COLUMNS,
  pageAfter: (id) => pageOf(db, orgId, personId, EXPORT_PAGE, id ? Number(id) : undefined),
});
