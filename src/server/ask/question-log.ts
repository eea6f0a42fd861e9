/** The questions of a workspace: what its admins read, and what the daily limit counts. */

import { NO_QUESTION, QUESTION_TOO_LONG } from '../../common/api/ask';
import { type AskAuditRow, type AskOutcome, MAX_QUESTION_CHARS } from '../../common/ask';
import { DAY_MS } from '../../common/durations';
import type { Database } from '../core/database';
import { badInput, Failure, forbidden } from '../core/failure';
import { insertRow } from '../core/insert-row';
import { maskSecrets } from '../masking/mask-secrets';
import { roomById } from '../rooms/room';
import { askOptionsOf, DEFAULT_OPTIONS } from './settings';

export interface Asker {
  orgId: string;
  personId: string;
}

const MAX_SHOWN = 200;

/** Since midnight UTC: the person's own, and everybody's. */
export const questionsToday = (db: Database, { orgId, personId }: Asker) =>
  db
    .prepare<unknown[], { usedToday: number; questionsToday: number }>(
      `SELECT count(*) FILTER (WHERE person_id = ?) AS usedToday, count(*) AS questionsToday
       FROM ask_log WHERE org_id = ? AND created_at >= ? AND counts = 1`,
    )
    .get(personId, orgId, Math.floor(Date.now() / DAY_MS) * DAY_MS)!;

export function requireMayAsk(db: Database, asker: Asker, question: string): void {
  const { enabled, dailyLimitOverride: limit } = askOptionsOf(db, asker.orgId);
  if (!enabled) throw forbidden('Ardix is turned off for this workspace.');
  if (!question) throw badInput(NO_QUESTION);
  if (question.length > MAX_QUESTION_CHARS) throw badInput(QUESTION_TOO_LONG);
  if (limit !== null && questionsToday(db, asker).usedToday >= limit) {
    throw new Failure(429, `You've reached today's limit of ${limit} questions.`);
  }
}

/** Refuses a question, or counts it in the same step, so that two at once can't both be the last. Answers its entry. */
export function admitQuestion(
  db: Database,
  asker: Asker,
  question: string,
  { isOffRecord = false, roomId = '' }: { isOffRecord?: boolean; roomId?: string | null } = {},
): number {
  requireMayAsk(db, asker, question);
  const isPrivate = roomById(db, roomId ?? '')?.visibility === 'private';
  const shown = isOffRecord ? 'Asked off the record' : isPrivate ? 'Asked in a private session' : maskSecrets(question);
  const entry = { org_id: asker.orgId, person_id: asker.personId, created_at: Date.now(), question: shown };
  return insertRow<typeof entry & { seq: number }>(db, 'ask_log', entry).seq;
}

/** A question that ends in an error is given back. */
export function closeQuestion(db: Database, entry: number, outcome: AskOutcome, citationCount = 0): void {
  db.prepare(
    'UPDATE ask_log SET outcome = ?, counts = ?, citation_count = ?, latency_ms = max(0, ? - created_at) WHERE seq = ?',
  ).run(outcome, outcome === 'error' ? 0 : 1, citationCount, Date.now(), entry);
}

/** Closes the questions that were being answered when the server last ended. */
export const closeLostQuestions = (db: Database) =>
  db.prepare("UPDATE ask_log SET outcome = 'error', counts = 0 WHERE outcome IS NULL").run();

export function deleteOldQuestions(db: Database): void {
  db.prepare(
    `DELETE FROM ask_log WHERE seq IN (
       SELECT l.seq FROM orgs o LEFT JOIN ask_settings s ON s.org_id = o.id CROSS JOIN ask_log l ON l.org_id = o.id
       AND l.created_at < ? - ifnull(s.options ->> 'retentionDays', ?) * ${DAY_MS})`,
  ).run(Date.now(), DEFAULT_OPTIONS.retentionDays);
}

export const loggedQuestions = (db: Database, orgId: string): AskAuditRow[] =>
  db
    .prepare<[string], AskAuditRow>(
      `SELECT CAST(l.seq AS TEXT) AS id, question, ifnull(p.name, '') AS userName, person_id AS userId,
         l.created_at AS createdAt, citation_count AS citationCount, latency_ms AS latencyMs, outcome
       FROM ask_log l LEFT JOIN people p ON p.id = l.person_id
       WHERE org_id = ? AND outcome IS NOT NULL ORDER BY l.created_at DESC, l.seq DESC LIMIT ${MAX_SHOWN}`,
    )
    .all(orgId);
