import type { Database } from '../core/database';
import { putRow } from '../core/insert-row';

interface Installation {
  org_id: string;
  installation_id: number;
  account_login: string | null;
  avatar_url: string | null;
}

export const installationIdOf = (db: Database, orgId: string) =>
  db.prepare<[string], number>('SELECT installation_id FROM github_installations WHERE org_id = ?').pluck().get(orgId);

export const saveInstallation = (db: Database, installation: Installation) =>
  putRow<Installation>(db, 'github_installations', installation);

/** The workspace forgets it; at GitHub the App stays installed. */
export const deleteInstallation = (db: Database, orgId: string) =>
  db.prepare('DELETE FROM github_installations WHERE org_id = ?').run(orgId);

/** It is gone at GitHub, for every workspace that had it. */
export const deleteInstallationEverywhere = (db: Database, id: number) =>
  db.prepare('DELETE FROM github_installations WHERE installation_id = ?').run(id);
