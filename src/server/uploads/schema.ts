export const uploadMigrations = [
  `CREATE TABLE uploads (
     -- Also the name of the file on disk: what people call it is only a label.
     id TEXT PRIMARY KEY,
     room_id TEXT NOT NULL REFERENCES rooms (id) ON DELETE CASCADE,
     person_id TEXT NOT NULL,
     name TEXT NOT NULL,
     mime TEXT NOT NULL,
     size INTEGER NOT NULL,
     created_at INTEGER NOT NULL
   ) STRICT;
   CREATE INDEX uploads_of_room ON uploads (room_id);
   -- Files that agents publish, by their place in the agent's folder of them.
   CREATE TABLE artifacts (
     agent_id TEXT NOT NULL REFERENCES seats (id) ON DELETE CASCADE,
     path TEXT NOT NULL,
     file_id TEXT NOT NULL,
     mime TEXT NOT NULL,
     size INTEGER NOT NULL,
     hash TEXT NOT NULL,
     PRIMARY KEY (agent_id, path)
   ) STRICT, WITHOUT ROWID;`,
  `-- Files that the chat has named as not copied.
   CREATE TABLE artifacts_left_out (
     agent_id TEXT NOT NULL REFERENCES seats (id) ON DELETE CASCADE,
     path TEXT NOT NULL,
     PRIMARY KEY (agent_id, path)
   ) STRICT, WITHOUT ROWID;`,
  `-- Every state of a file that a reply may show; "artifacts" has the newest of each name.
   CREATE TABLE artifact_versions (
     agent_id TEXT NOT NULL REFERENCES seats (id) ON DELETE CASCADE,
     path TEXT NOT NULL,
     hash TEXT NOT NULL,
     file_id TEXT NOT NULL,
     mime TEXT NOT NULL,
     size INTEGER NOT NULL,
     PRIMARY KEY (agent_id, path, hash)
   ) STRICT, WITHOUT ROWID;
   INSERT INTO artifact_versions SELECT agent_id, path, hash, file_id, mime, size FROM artifacts;`,
  `-- Ended runs whose files people don't have yet.
   CREATE TABLE unpublished_runs (
     run_id TEXT PRIMARY KEY REFERENCES runs (id) ON DELETE CASCADE,
     agent_id TEXT NOT NULL REFERENCES seats (id) ON DELETE CASCADE
   ) STRICT, WITHOUT ROWID;`,
];
