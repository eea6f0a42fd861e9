import { PHONE_HINT, type Profile, type VoiceApprovalSettings } from '../../common/api/accounts';
import type { ServerContext } from '../core/app';
import type { Database } from '../core/database';
import { badInput } from '../core/failure';
import { insertRow } from '../core/insert-row';
import { newId } from '../core/secrets';
import { transaction } from '../core/transaction';
import { pictureUrl } from '../pictures/picture';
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
  return transaction({ db }, () => {
    if (personByEmail(db, email)) return null;
    const id = newId('usr_');
    insertRow(db, 'people', { id, email, name, password, created_at: Date.now() });
    createPersonalWorkspace(db, id);
    return personById(db, id)!;
  });
}

export const profileOf = (ctx: ServerContext, { id, email, name, picture_id }: PersonRow): Profile => ({
  user: { id, email, name },
  name,
  avatarUrl: pictureUrl(ctx, picture_id),
});

export function renamePerson({ db, io }: ServerContext, personId: string, name: string): void {
  db.prepare('UPDATE people SET name = ? WHERE id = ?').run(name, personId);
  // What is said over open connections bears the new name too.
  for (const { data } of io.sockets.sockets.values()) {
    if (data.person.id === personId) data.person.name = name;
  }
}

export const voiceApprovalOf = ({ phone, phone_opt_in }: PersonRow): VoiceApprovalSettings => ({
  phoneE164: phone,
  optIn: phone_opt_in === 1,
  // This server places no calls.
  callingConfigured: false,
});

const PHONE = /^\+[1-9]\d{6,14}$/;

export function saveVoiceApproval(db: Database, personId: string, input: { phoneE164: string; optIn: boolean }): void {
  const phone = input.phoneE164.replace(/[\s().\-/]/g, '').replace(/^00/, '+');
  if (phone && !PHONE.test(phone)) throw badInput(PHONE_HINT);
  const optIn = phone !== '' && input.optIn;
  db.prepare('UPDATE people SET phone = ?, phone_opt_in = ? WHERE id = ?').run(phone, +optIn, personId);
}
