export const skillMigrations = [
  `CREATE TABLE skills (
     id TEXT PRIMARY KEY,
     -- The workspace and the person that it belongs to; those that come with the server have neither.
     org_id TEXT REFERENCES orgs (id) ON DELETE CASCADE,
     owner_id TEXT REFERENCES people (id) ON DELETE CASCADE,
     name TEXT NOT NULL,
     description TEXT NOT NULL,
     visibility TEXT NOT NULL,
     category_id TEXT,
     tags TEXT NOT NULL DEFAULT '[]',
     -- The newest one.
     revision INTEGER NOT NULL,
     created_at INTEGER NOT NULL,
     updated_at INTEGER NOT NULL
   ) STRICT;
   CREATE INDEX skills_of_org ON skills (org_id);
   CREATE INDEX skills_of_owner ON skills (owner_id);
   -- An old one stays for as long as an agent reads it.
   CREATE TABLE skill_revisions (
     skill_id TEXT NOT NULL REFERENCES skills (id) ON DELETE CASCADE,
     revision INTEGER NOT NULL,
     files TEXT NOT NULL,
     PRIMARY KEY (skill_id, revision)
   ) STRICT;
   CREATE TABLE agent_skills (
     agent_id TEXT NOT NULL REFERENCES seats (id) ON DELETE CASCADE,
     skill_id TEXT NOT NULL REFERENCES skills (id) ON DELETE CASCADE,
     revision INTEGER NOT NULL,
     attached_at INTEGER NOT NULL,
     PRIMARY KEY (agent_id, skill_id)
   ) STRICT;
   CREATE INDEX agents_with_skill ON agent_skills (skill_id, revision);`,
];
