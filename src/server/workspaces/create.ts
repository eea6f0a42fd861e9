import type { Database } from '../core/database';
import { newId } from '../core/secrets';
import { transaction } from '../core/transaction';

function create(db: Database, org: { id: string; name: string; ownerId: string; personal: boolean }): string {
  transaction({ db }, () => {
    const now = Date.now();
    const personalOf = org.personal ? org.ownerId : null;
    db.prepare('INSERT INTO orgs (id, personal_of, name, created_at) VALUES (?, ?, ?, ?)').run(
      org.id,
      personalOf,
      org.name,
      now,
    );
    db.prepare("INSERT INTO members (org_id, person_id, role, joined_at) VALUES (?, ?, 'owner', ?)").run(
      org.id,
      org.ownerId,
      now,
    );
  });
  return org.id;
}

/** The app tells personal workspaces from teams by the beginning of their id. */
export const createPersonalWorkspace = (db: Database, ownerId: string) =>
  create(db, { id: newId('pers_'), name: 'Personal', ownerId, personal: true });

export const createTeam = (db: Database, ownerId: string, name: string) =>
  create(db, { id: newId('org_'), name, ownerId, personal: false });
