export const agentToolMigrations = [
  `CREATE TABLE action_drafts (
     id TEXT PRIMARY KEY,
     room_id TEXT NOT NULL,
     agent_id TEXT NOT NULL,
     org_id TEXT NOT NULL REFERENCES orgs (id) ON DELETE CASCADE,
     -- Whose connection it goes through: the person behind the run that made it.
     person_id TEXT NOT NULL,
     message_id TEXT NOT NULL,
     provider TEXT NOT NULL,
     tool TEXT NOT NULL,
     status TEXT NOT NULL
   ) STRICT;
   CREATE INDEX action_drafts_of_room ON action_drafts (room_id);`,
  `ALTER TABLE action_drafts ADD COLUMN connection_id TEXT NOT NULL DEFAULT '';
   ALTER TABLE action_drafts ADD COLUMN run_id TEXT;`,
  `CREATE INDEX action_drafts_of_run ON action_drafts (run_id);
   CREATE INDEX unsent_action_drafts ON action_drafts (org_id) WHERE status IN ('draft', 'sending', 'failed');`,
  `-- Why it can never be sent, in a sentence.
   ALTER TABLE action_drafts ADD COLUMN refusal TEXT;`,
];
