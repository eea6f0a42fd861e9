/**
 * Holds the SQL that creates the tables for keys, sign-in modes, sandbox accounts, GitHub
 * connections and usage, and the later change to one of them. `keyAdditions` alters a table that
 * `keyMigrations` creates, so it has to run afterwards. `provider_keys.owner_id` refers to no
 * table, since it holds either a person's or a workspace's id; its rows therefore don't go by
 * cascade and need `clearKeysOf`.
 */
export const keyMigrations = [
  `CREATE TABLE provider_keys (
     -- A person, or a team workspace.
     owner_id TEXT NOT NULL,
     provider TEXT NOT NULL,
     sealed TEXT NOT NULL,
     hint TEXT NOT NULL,
     PRIMARY KEY (owner_id, provider)
   ) STRICT, WITHOUT ROWID;
   CREATE TABLE cli_auth_modes (
     person_id TEXT NOT NULL REFERENCES people (id) ON DELETE CASCADE,
     provider TEXT NOT NULL,
     mode TEXT NOT NULL,
     PRIMARY KEY (person_id, provider)
   ) STRICT, WITHOUT ROWID;
   CREATE TABLE sandbox_accounts (
     org_id TEXT PRIMARY KEY REFERENCES orgs (id) ON DELETE CASCADE,
     sealed TEXT NOT NULL,
     workspace TEXT NOT NULL,
     hint TEXT NOT NULL,
     enabled INTEGER NOT NULL
   ) STRICT;
   CREATE TABLE github_connections (
     org_id TEXT PRIMARY KEY REFERENCES orgs (id) ON DELETE CASCADE,
     sealed TEXT NOT NULL,
     hint TEXT NOT NULL,
     login TEXT NOT NULL,
     avatar_url TEXT
   ) STRICT;
   -- One row for each finished turn of a model.
   CREATE TABLE usage (
     org_id TEXT NOT NULL REFERENCES orgs (id) ON DELETE CASCADE,
     person_id TEXT,
     model_id TEXT NOT NULL,
     backend TEXT NOT NULL,
     surface TEXT NOT NULL,
     input_tokens INTEGER NOT NULL,
     output_tokens INTEGER NOT NULL,
     cost_cents REAL NOT NULL DEFAULT 0,
     at INTEGER NOT NULL
   ) STRICT;
   CREATE INDEX usage_of_org ON usage (org_id, at);`,
];

/**
 * SQLite adds a NOT NULL column only with a default; rows that exist already read as 0, not
 * refused.
 */
export const keyAdditions = [
  `-- Whether GitHub has refused the token since it was stored.
   ALTER TABLE github_connections ADD COLUMN is_refused INTEGER NOT NULL DEFAULT 0;`,
];
