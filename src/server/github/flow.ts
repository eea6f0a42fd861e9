import type { Database } from '../core/database';
import { hashCode, newCode } from '../core/secrets';

const LIFETIME_MS = 10 * 60_000;

/** A way through GitHub's site that somebody has begun for a workspace. */
export interface Flow {
  kind: 'oauth' | 'app';
  personId: string;
  orgId: string;
  returnTo: string | null;
}

/** Stores the flow and answers its `state`, of which only the hash is kept. */
export function saveFlow(db: Database, flow: Flow): string {
  const state = newCode();
  db.prepare('DELETE FROM github_flows WHERE expires_at < ?').run(Date.now());
  db.prepare(
    `INSERT INTO github_flows (state_hash, kind, person_id, org_id, return_to, expires_at)
     VALUES (@hash, @kind, @personId, @orgId, @returnTo, @expiresAt)`,
  ).run({ ...flow, hash: hashCode(state), expiresAt: Date.now() + LIFETIME_MS });
  return state;
}

/** Undefined for an unknown, used or expired `state`. */
export const flowByState = (db: Database, state: string): Flow | undefined =>
  db
    .prepare<[string, number], Flow>(
      `SELECT kind, person_id AS personId, org_id AS orgId, return_to AS returnTo FROM github_flows
       WHERE state_hash = ? AND expires_at > ?`,
    )
    .get(hashCode(state), Date.now());

export const deleteFlow = (db: Database, state: string) =>
  db.prepare('DELETE FROM github_flows WHERE state_hash = ?').run(hashCode(state));
