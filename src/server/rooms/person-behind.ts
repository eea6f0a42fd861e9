import { personById } from '../accounts/people';
import type { Person } from '../core/app';
import type { Database } from '../core/database';
import { conflict } from '../core/failure';

/** The person for whom something goes on without them, so that it is done with the rights that they have now. */
export function personBehind(db: Database, personId: string): Person {
  const person = personById(db, personId);
  if (!person) throw conflict('Whoever asked for this has no account any more.');
  return { id: person.id, name: person.name, email: person.email, tokenId: '' };
}
