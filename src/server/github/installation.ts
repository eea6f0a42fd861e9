import type { Database } from '../core/database';

export interface Installation {
  id: number;
  accountLogin: string | null;
  avatarUrl: string | null;
}

export const installationIdOf = (db: Database, orgId: string): number | undefined =>
  db
    .prepare<[string], { id: number }>('SELECT installation_id AS id FROM github_installations WHERE org_id = ?')
    .get(orgId)?.id;

export const saveInstallation = (db: Database, orgId: string, installation: Installation) =>
  db
    .prepare(
      `INSERT OR REPLACE INTO github_installations (org_id, installation_id, account_login, avatar_url)
       VALUES (@orgId, @id, @accountLogin, @avatarUrl)`,
    )
    .run({ ...installation, orgId });

/** The workspace forgets it; at GitHub the App stays installed. */
export const deleteInstallation = (db: Database, orgId: string) =>
  db.prepare('DELETE FROM github_installations WHERE org_id = ?').run(orgId);

/** It is gone at GitHub, for every workspace that had it. */
export const deleteInstallationEverywhere = (db: Database, id: number) =>
  db.prepare('DELETE FROM github_installations WHERE installation_id = ?').run(id);
