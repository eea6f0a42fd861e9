/** Ids of people begin with "usr_", those of personal workspaces with "pers_". */
export const accountMigrations = [
  `CREATE TABLE people (
     id TEXT PRIMARY KEY,
     email TEXT NOT NULL UNIQUE COLLATE NOCASE,
     email_confirmed_at INTEGER,
     name TEXT NOT NULL,
     password TEXT NOT NULL,
     picture_id TEXT REFERENCES pictures (id) ON DELETE SET NULL,
     phone TEXT NOT NULL DEFAULT '',
     phone_opt_in INTEGER NOT NULL DEFAULT 0,
     created_at INTEGER NOT NULL
   ) STRICT;
   CREATE TABLE tokens (
     id TEXT PRIMARY KEY,
     hash TEXT NOT NULL UNIQUE,
     person_id TEXT NOT NULL REFERENCES people (id) ON DELETE CASCADE,
     created_at INTEGER NOT NULL
   ) STRICT;
   CREATE INDEX tokens_of_person ON tokens (person_id);
   CREATE TABLE browser_sessions (
     hash TEXT PRIMARY KEY,
     person_id TEXT NOT NULL REFERENCES people (id) ON DELETE CASCADE,
     expires_at INTEGER NOT NULL
   ) STRICT;
   CREATE INDEX browser_sessions_of_person ON browser_sessions (person_id);
   CREATE TABLE one_time_codes (
     hash TEXT PRIMARY KEY,
     purpose TEXT NOT NULL,
     person_id TEXT NOT NULL REFERENCES people (id) ON DELETE CASCADE,
     expires_at INTEGER NOT NULL
   ) STRICT;`,
  `CREATE TABLE sign_in_addresses (
     person_id TEXT NOT NULL REFERENCES people (id) ON DELETE CASCADE,
     address TEXT NOT NULL,
     at INTEGER NOT NULL,
     PRIMARY KEY (person_id, address)
   ) STRICT, WITHOUT ROWID;
   -- Links that were mailed to addresses which have no account yet.
   CREATE TABLE sign_up_codes (
     hash TEXT PRIMARY KEY,
     email TEXT NOT NULL,
     next TEXT NOT NULL,
     expires_at INTEGER NOT NULL
   ) STRICT;`,
];
