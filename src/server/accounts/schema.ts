/** Ids of people begin with "usr_", those of personal workspaces with "pers_". */
export const accountMigrations = [
  `CREATE TABLE people (
     id TEXT PRIMARY KEY,
     email TEXT NOT NULL UNIQUE COLLATE NOCASE,
     name TEXT NOT NULL,
     password TEXT NOT NULL,
     avatar_id TEXT,
     created_at INTEGER NOT NULL
   ) STRICT;
   CREATE TABLE tokens (
     id TEXT PRIMARY KEY,
     hash TEXT NOT NULL UNIQUE,
     person_id TEXT NOT NULL REFERENCES people (id) ON DELETE CASCADE,
     created_at INTEGER NOT NULL
   ) STRICT;
   CREATE TABLE sign_in_codes (
     hash TEXT PRIMARY KEY,
     person_id TEXT NOT NULL REFERENCES people (id) ON DELETE CASCADE,
     expires_at INTEGER NOT NULL
   ) STRICT;`,
];
