import type { Database } from '../core/database';
import { hashCode, newCode } from '../core/secrets';

const LIFETIME_MS = 60 * 60_000;

/** An address that was sent a link to sign up with, and where its person was headed. */
export interface SignUpCode {
  email: string;
  next: string;
}

export function issueSignUpCode(db: Database, { email, next }: SignUpCode): string {
  const code = newCode();
  db.prepare('DELETE FROM sign_up_codes WHERE expires_at < ?').run(Date.now());
  db.prepare('INSERT INTO sign_up_codes (hash, email, next, expires_at) VALUES (?, ?, ?, ?)').run(
    hashCode(code),
    email,
    next,
    Date.now() + LIFETIME_MS,
  );
  return code;
}

export const signUpCode = (db: Database, code: string) =>
  db
    .prepare<unknown[], SignUpCode>('SELECT email, next FROM sign_up_codes WHERE hash = ? AND expires_at > ?')
    .get(hashCode(code), Date.now());

export const deleteSignUpCodes = (db: Database, email: string) =>
  db.prepare('DELETE FROM sign_up_codes WHERE email = ?').run(email);
