export const machineMigrations = [
  `CREATE TABLE machines (
     -- The id that its worker announces.
     id TEXT PRIMARY KEY,
     -- Who connected it. A team's machine belongs to the team.
     person_id TEXT NOT NULL REFERENCES people (id) ON DELETE CASCADE,
     org_id TEXT REFERENCES orgs (id) ON DELETE CASCADE,
     -- Given by a person; without it the host name is shown.
     name TEXT,
     hostname TEXT NOT NULL,
     os TEXT NOT NULL,
     arch TEXT NOT NULL,
     client TEXT NOT NULL,
     -- Set for machines that joined with a setup token.
     credential_hash TEXT UNIQUE,
     max_concurrent INTEGER NOT NULL DEFAULT 4,
     allowed_roots TEXT NOT NULL DEFAULT '[]',
     visibility TEXT NOT NULL DEFAULT 'everyone',
     member_ids TEXT NOT NULL DEFAULT '[]',
     key_policy TEXT NOT NULL DEFAULT 'machine',
     terminal_enabled INTEGER NOT NULL DEFAULT 0,
     agents TEXT NOT NULL DEFAULT '[]',
     stats TEXT,
     last_seen_at INTEGER NOT NULL,
     created_at INTEGER NOT NULL
   ) STRICT;
   CREATE INDEX machines_of_person ON machines (person_id);
   CREATE INDEX machines_of_org ON machines (org_id);
   CREATE TABLE setup_tokens (
     id TEXT PRIMARY KEY,
     hash TEXT NOT NULL UNIQUE,
     person_id TEXT NOT NULL REFERENCES people (id) ON DELETE CASCADE,
     org_id TEXT REFERENCES orgs (id) ON DELETE CASCADE,
     name TEXT NOT NULL,
     visibility TEXT NOT NULL,
     member_ids TEXT NOT NULL,
     key_policy TEXT NOT NULL,
     uses INTEGER NOT NULL DEFAULT 0,
     max_uses INTEGER NOT NULL,
     expires_at INTEGER NOT NULL
   ) STRICT;`,
  // The agent for which this server runs the worker itself. Nobody sees such a machine or manages it.
  'ALTER TABLE machines ADD COLUMN hosted_agent TEXT; CREATE UNIQUE INDEX machine_of_hosted_agent ON machines (hosted_agent);',
  // An id can be read by everybody in a room, so it stays its first person's when the machine is removed.
  'CREATE TABLE removed_machines (id TEXT PRIMARY KEY, person_id TEXT NOT NULL) STRICT, WITHOUT ROWID;',
  `-- Shells run on when this server ends; by these the next process finds them again.
   CREATE TABLE machine_shells (
     -- What the machine's worker knows it by.
     session_id TEXT PRIMARY KEY,
     key TEXT NOT NULL UNIQUE,
     room_id TEXT NOT NULL REFERENCES rooms (id) ON DELETE CASCADE,
     agent_id TEXT,
     person_id TEXT REFERENCES people (id) ON DELETE CASCADE,
     machine_id TEXT NOT NULL REFERENCES machines (id) ON DELETE CASCADE,
     cols INTEGER NOT NULL,
     rows INTEGER NOT NULL,
     -- When nobody looked at it any more.
     left_at INTEGER
   ) STRICT, WITHOUT ROWID;`,
  // When a server last noted that it is there, in one row.
  'CREATE TABLE server_presence (id INTEGER PRIMARY KEY CHECK (id = 1), seen_at INTEGER NOT NULL) STRICT;',
];

export const machineAdditions = [
  `-- Which computer it is, of several with the host name that its id was made of.
   ALTER TABLE machines ADD COLUMN computer_id TEXT;`,
];
