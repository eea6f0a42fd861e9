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
  `CREATE TABLE pull_requests (
     org_id TEXT NOT NULL REFERENCES orgs (id) ON DELETE CASCADE,
     url TEXT NOT NULL,
     repo_url TEXT NOT NULL,
     -- 'room', 'issue' or 'swarm', and its id. An issue or a swarm takes its own along when it is deleted.
     origin TEXT NOT NULL,
     owner_id TEXT NOT NULL,
     -- Who had the agent do the work.
     person_id TEXT,
     title TEXT NOT NULL,
     head TEXT,
     base TEXT,
     -- 'open', 'merged', 'closed', or 'reverted' after a merge.
     state TEXT NOT NULL DEFAULT 'open',
     opened_at INTEGER NOT NULL,
     ended_at INTEGER,
     -- When its state was found to be another one.
     noted_at INTEGER NOT NULL,
     PRIMARY KEY (org_id, url)
   ) STRICT, WITHOUT ROWID;
   CREATE INDEX pull_requests_by_url ON pull_requests (url);
   CREATE INDEX pull_requests_of_owner ON pull_requests (owner_id);`,
];

export const githubAdditions = [
  `-- The text that this server wrote for a session’s agents last.
   ALTER TABLE pull_requests ADD COLUMN body TEXT;`,
];
