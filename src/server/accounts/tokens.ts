import type { Person } from '../core/app';
import type { Database } from '../core/database';
import { insertRow } from '../core/insert-row';
import { hashCode, newCode, newId } from '../core/secrets';

/** A new bearer token for a person. Only its hash is kept. */
export function issueToken(db: Database, personId: string): string {
  const token = newCode();
  insertRow(db, 'tokens', { id: newId('tok_'), hash: hashCode(token), person_id: personId, created_at: Date.now() });
  return token;
}

/** Whose token this is, whatever a client sent as one. */
export function personByToken(db: Database, token: unknown): Person | null {
  if (typeof token !== 'string') return null;
  const row = db
    .prepare<[string], Person>(
      'SELECT p.id, p.email, p.name, t.id AS tokenId FROM tokens t JOIN people p ON p.id = t.person_id WHERE t.hash = ?',
    )
    .get(hashCode(token));
  return row ?? null;
}
