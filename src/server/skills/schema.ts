/**
 * Builds the tables in three steps that must keep their order, since the later ones alter and fill
 * what the first created. `skills` holds the newest state, and `skill_revisions` the files of each
 * revision kept: with `revision` at 3, an agent may still be pinned to 2 through `agent_skills`.
 * No foreign key guards that pin, so whoever deletes a revision must first look for agents that
 * use it. Deleting a skill takes its revisions, attachments and committed previews along. Columns
 * added as NOT NULL need their defaults, because the tables may already have rows.
 */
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
  `-- Of the newest revision, so that a list reads no file.
   ALTER TABLE skills ADD COLUMN file_count INTEGER NOT NULL DEFAULT 0;
   UPDATE skills SET file_count = coalesce(
     (SELECT json_array_length(files) FROM skill_revisions r WHERE r.skill_id = skills.id AND r.revision = skills.revision), 0);
   -- Where an imported skill comes from, as JSON.
   ALTER TABLE skills ADD COLUMN source TEXT;
   -- They go into an agent's prompt, so they are pinned with the files.
   ALTER TABLE skill_revisions ADD COLUMN name TEXT NOT NULL DEFAULT '';
   ALTER TABLE skill_revisions ADD COLUMN description TEXT NOT NULL DEFAULT '';
   UPDATE skill_revisions SET (name, description) = (SELECT name, description FROM skills WHERE id = skill_id);
   CREATE TABLE skill_previews (
     id TEXT PRIMARY KEY,
     org_id TEXT NOT NULL REFERENCES orgs (id) ON DELETE CASCADE,
     person_id TEXT NOT NULL REFERENCES people (id) ON DELETE CASCADE,
     expires_at INTEGER NOT NULL,
     -- What committing it made; the files are then that skill's alone.
     skill_id TEXT REFERENCES skills (id) ON DELETE CASCADE,
     source TEXT NOT NULL,
     files TEXT NOT NULL
   ) STRICT;`,
  `-- Who had its text before them when they attached it or took a newer one; empty where nobody noted it.
   ALTER TABLE agent_skills ADD COLUMN chooser_id TEXT NOT NULL DEFAULT '';`,
];
