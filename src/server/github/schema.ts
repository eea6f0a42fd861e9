export const githubMigrations = [
  `CREATE TABLE github_flows (
     state_hash TEXT PRIMARY KEY,
     -- 'oauth' or 'app'.
     kind TEXT NOT NULL,
     person_id TEXT NOT NULL REFERENCES people (id) ON DELETE CASCADE,
     org_id TEXT NOT NULL REFERENCES orgs (id) ON DELETE CASCADE,
     return_to TEXT,
     expires_at INTEGER NOT NULL
   ) STRICT, WITHOUT ROWID;
   CREATE TABLE github_installations (
     org_id TEXT PRIMARY KEY REFERENCES orgs (id) ON DELETE CASCADE,
     installation_id INTEGER NOT NULL,
     -- The organisation or user that the App is installed on.
     account_login TEXT,
     -- The App's own picture.
     avatar_url TEXT
   ) STRICT;`,
];
