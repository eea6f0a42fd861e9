import type { Database } from '../core/database';
import { nameText } from '../core/name-text';
import { newId } from '../core/secrets';
import { createPersonalWorkspace } from '../workspaces/create';

export interface PersonRow {
  id: string;
  email: string;
  email_confirmed_at: number | null;
  name: string;
  password: string;
  picture_id: string | null;
  phone: string;
  phone_opt_in: number;
}

export const personName = nameText
  .min(1, 'Your name can’t be empty.')
  .max(80, 'Your name can have at most 80 characters.');

export const personById = (db: Database, id: string) =>
  db.prepare<[string], PersonRow>('SELECT * FROM people WHERE id = ?').get(id);

export const personByEmail = (db: Database, email: string) =>
  db.prepare<[string], PersonRow>('SELECT * FROM people WHERE email = ?').get(email);

export const hasAccounts = (db: Database) => db.prepare('SELECT 1 FROM people LIMIT 1').get() !== undefined;

/** A new person with a personal workspace, or null when the address has an account already. */
export function createPerson(
  db: Database,
  { email, name, password }: { email: string; name: string; password: string },
): PersonRow | null {
  return db.transaction(() => {
    if (personByEmail(db, email)) return null;
    const id = newId('usr_');
    db.prepare('INSERT INTO people (id, email, name, password, created_at) VALUES (?, ?, ?, ?, ?)').run(
      id,
      email,
      name,
      password,
      Date.now(),
    );
    createPersonalWorkspace(db, id);
    return personById(db, id)!;
  })();
}
