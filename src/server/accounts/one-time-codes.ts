import type { Database } from '../core/database';
import { hashCode, newCode } from '../core/secrets';

const MINUTE = 60_000;

/** What a code is good for, and for how long. */
const LIFETIMES = {
  'open-app': 5 * MINUTE,
  'confirm-email': 7 * 24 * 60 * MINUTE,
  'new-password': 60 * MINUTE,
};
export type CodePurpose = keyof typeof LIFETIMES;

/** A code that works once for this person. Only its hash is kept. */
export function issueCode(db: Database, personId: string, purpose: CodePurpose): string {
  const code = newCode();
  db.prepare('DELETE FROM one_time_codes WHERE expires_at < ?').run(Date.now());
  db.prepare('INSERT INTO one_time_codes (hash, purpose, person_id, expires_at) VALUES (?, ?, ?, ?)').run(
    hashCode(code),
    purpose,
    personId,
    Date.now() + LIFETIMES[purpose],
  );
  return code;
}

/** Whose code it is, without using it up. Null for an unknown, used or expired one. */
export function ownerOfCode(db: Database, code: string, purpose: CodePurpose): string | null {
  const row = db
    .prepare<unknown[], { person_id: string }>(
      'SELECT person_id FROM one_time_codes WHERE hash = ? AND purpose = ? AND expires_at > ?',
    )
    .get(hashCode(code), purpose, Date.now());
  return row?.person_id ?? null;
}

/** Uses the code up and says whose it was. */
export function claimCode(db: Database, code: string, purpose: CodePurpose): string | null {
  const owner = ownerOfCode(db, code, purpose);
  if (owner) db.prepare('DELETE FROM one_time_codes WHERE hash = ?').run(hashCode(code));
  return owner;
}
