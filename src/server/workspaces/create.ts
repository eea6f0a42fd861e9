/*
 * Creates workspaces, personal ones and teams, through one shared function that differs only in
 * the id's prefix, the name and `personal_of`.
 */
import { PERSONAL_ORG_ID_PREFIX } from '../../common/workspaces';
import type { Database } from '../core/database';
import { insertRow } from '../core/insert-row';
import { newId } from '../core/secrets';
import { transaction } from '../core/transaction';

function create(db: Database, ownerId: string, org: { id: string; name: string; personal_of?: string }): string {
  // Both rows or neither, so a workspace never stands without its owner. `personal_of` is given
  // only for personal ones; joining by domain leaves out those that have it.
  transaction({ db }, () => {
    insertRow(db, 'orgs', { ...org, created_at: Date.now() });
    insertRow(db, 'members', { org_id: org.id, person_id: ownerId, role: 'owner', joined_at: Date.now() });
  });
  return org.id;
}

/** The app tells personal workspaces from teams by the beginning of their id. */
export const createPersonalWorkspace = (db: Database, ownerId: string) =>
  create(db, ownerId, { id: newId(PERSONAL_ORG_ID_PREFIX), name: 'Personal', personal_of: ownerId });

export const createTeam = (db: Database, ownerId: string, name: string) =>
  create(db, ownerId, { id: newId('org_'), name });
