export const noticeMigrations = [
  `CREATE TABLE notices (
     id TEXT PRIMARY KEY,
     person_id TEXT NOT NULL REFERENCES people (id) ON DELETE CASCADE,
     org_id TEXT REFERENCES orgs (id) ON DELETE CASCADE,
     kind TEXT NOT NULL,
     title TEXT NOT NULL,
     body TEXT NOT NULL,
     room_name TEXT NOT NULL,
     room_id TEXT,
     href TEXT,
     read_at INTEGER,
     created_at INTEGER NOT NULL
   ) STRICT;
   CREATE INDEX notices_of_person ON notices (person_id, created_at);
   CREATE INDEX notices_by_age ON notices (created_at);
   CREATE INDEX notices_of_org ON notices (org_id);`,
  `ALTER TABLE notices ADD COLUMN subject_id TEXT;
   CREATE INDEX notices_of_subject ON notices (subject_id) WHERE subject_id IS NOT NULL;`,
];
