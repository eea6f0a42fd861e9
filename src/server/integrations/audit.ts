import { setImmediate as nextTurn } from 'node:timers/promises';
import type { AuditOutcome, IntegrationAuditEntry } from '../../common/integrations';
import type { Database } from '../core/database';

const MAX_LISTED = 500;
const EXPORT_PAGE = 500;

export type NewAuditEntry = Omit<IntegrationAuditEntry, 'id' | 'createdAt'>;

/** Answers the entry's number. It never holds a call's arguments or its result. */
export const addAuditEntry = (db: Database, orgId: string, entry: NewAuditEntry) =>
  db
    .prepare('INSERT INTO integration_audit (org_id, body) VALUES (?, ?)')
    .run(orgId, JSON.stringify({ ...entry, createdAt: Date.now() })).lastInsertRowid as number;

export const setAuditOutcome = (db: Database, seq: number, outcome: AuditOutcome, error?: string) =>
  db
    .prepare('UPDATE integration_audit SET body = json_patch(body, ?) WHERE seq = ?')
    .run(JSON.stringify({ outcome, error: error ?? null }), seq);

/** Newest first. */
export const listAudit = (
  db: Database,
  orgId: string,
  limit = MAX_LISTED,
  before = Number.MAX_SAFE_INTEGER,
): IntegrationAuditEntry[] =>
  db
    .prepare<unknown[], { seq: number; body: string }>(
      'SELECT seq, body FROM integration_audit WHERE org_id = ? AND seq < ? ORDER BY seq DESC LIMIT ?',
    )
    .all(orgId, before, limit)
    .map(({ seq, body }) => ({ id: String(seq), ...JSON.parse(body) }));

const COLUMNS = [
  ...['id', 'createdAt', 'tool', 'write', 'outcome', 'error', 'userName', 'credentialSource', 'connectionScope'],
  ...['roomId', 'issueId', 'swarmId', 'automationId', 'automationRunId', 'automationName'],
] as (keyof IntegrationAuditEntry)[];

function csvCell(value: unknown): string {
  // A spreadsheet would take it for a formula.
  const text = String(value ?? '').replace(/^[=+\-@\t\r]/, "'$&");
  return /[",\r\n]/.test(text) ? `"${text.replaceAll('"', '""')}"` : text;
}

function csvLine(entry: IntegrationAuditEntry): string {
  const shown = { ...entry, createdAt: new Date(entry.createdAt).toISOString() };
  return `${COLUMNS.map((column) => csvCell(shown[column])).join(',')}\r\n`;
}

/** The whole log in pieces, with a turn of the loop between two. */
export async function* exportAudit(db: Database, orgId: string, format: 'csv' | 'json'): AsyncGenerator<string> {
  yield format === 'csv' ? `${COLUMNS.join(',')}\r\n` : '[';
  let page = listAudit(db, orgId, EXPORT_PAGE);
  for (let separator = '\n'; page.length > 0; separator = ',\n') {
    yield format === 'csv'
      ? page.map(csvLine).join('')
      : separator + page.map((entry) => JSON.stringify(entry)).join(',\n');
    await nextTurn();
    page = listAudit(db, orgId, EXPORT_PAGE, Number(page.at(-1)!.id));
  }
  if (format === 'json') yield '\n]\n';
}
