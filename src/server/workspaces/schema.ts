export const workspaceMigrations = [
  `CREATE TABLE orgs (
     id TEXT PRIMARY KEY,
     -- Whose personal workspace this is; none of a team's.
     personal_of TEXT UNIQUE REFERENCES people (id) ON DELETE CASCADE,
     name TEXT NOT NULL,
     picture_id TEXT REFERENCES pictures (id) ON DELETE SET NULL,
     allowed_domains TEXT NOT NULL DEFAULT '[]',
     created_at INTEGER NOT NULL
   ) STRICT;
   CREATE TABLE members (
     org_id TEXT NOT NULL REFERENCES orgs (id) ON DELETE CASCADE,
     person_id TEXT NOT NULL REFERENCES people (id) ON DELETE CASCADE,
     role TEXT NOT NULL,
     joined_at INTEGER NOT NULL,
     PRIMARY KEY (org_id, person_id)
   ) STRICT, WITHOUT ROWID;
   CREATE INDEX members_by_person ON members (person_id);
   -- Who was put out comes back only by an invite that is newer.
   CREATE TABLE removals (
     org_id TEXT NOT NULL REFERENCES orgs (id) ON DELETE CASCADE,
     person_id TEXT NOT NULL REFERENCES people (id) ON DELETE CASCADE,
     at INTEGER NOT NULL,
     PRIMARY KEY (org_id, person_id)
   ) STRICT, WITHOUT ROWID;
   CREATE TABLE org_invites (
     code TEXT PRIMARY KEY,
     org_id TEXT NOT NULL REFERENCES orgs (id) ON DELETE CASCADE,
     role TEXT NOT NULL,
     -- Whom it was mailed to. Such an invite works once.
     email TEXT,
     used_by TEXT,
     created_at INTEGER NOT NULL
   ) STRICT;
   CREATE INDEX org_invites_of_org ON org_invites (org_id);`,
  // When somebody last lost rights here. The admin links that they knew by then don't lift them.
  'ALTER TABLE members ADD COLUMN demoted_at INTEGER',
  // Unknown of the invites from before this column.
  'ALTER TABLE org_invites ADD COLUMN created_by TEXT',
  `-- What is still to be removed of deleted workspaces: the rows of a table that hold a value in a field, or a file.
   CREATE TABLE leftovers (seq INTEGER PRIMARY KEY, place TEXT NOT NULL, field TEXT NOT NULL, value TEXT NOT NULL) STRICT;
   -- Up to which row a table has lost what nobody misses after some months.
   CREATE TABLE old_rows (place TEXT PRIMARY KEY, upto INTEGER NOT NULL) STRICT, WITHOUT ROWID;`,
  `-- The removed rows of deleted workspaces, of the table \`place\`, below which some still stand that go soon.
   CREATE TABLE cut_off (seq INTEGER PRIMARY KEY, place TEXT NOT NULL, field TEXT NOT NULL, value TEXT NOT NULL) STRICT;`,
];
