export const roomMigrations = [
  `CREATE TABLE rooms (
     id TEXT PRIMARY KEY,
     org_id TEXT NOT NULL REFERENCES orgs (id) ON DELETE CASCADE,
     owner_id TEXT NOT NULL REFERENCES people (id) ON DELETE CASCADE,
     name TEXT NOT NULL,
     -- 'active', 'stopped' or 'archived'
     status TEXT NOT NULL DEFAULT 'active',
     visibility TEXT NOT NULL,
     control_mode TEXT NOT NULL,
     approval_mode TEXT NOT NULL,
     model_id TEXT NOT NULL DEFAULT 'auto',
     cursor_session_id TEXT,
     integration_branch TEXT,
     integration_pr_url TEXT,
     integration_agent_id TEXT,
     integration_job TEXT,
     active_at INTEGER NOT NULL,
     created_at INTEGER NOT NULL
   ) STRICT;
   CREATE INDEX rooms_of_org ON rooms (org_id);
   CREATE TABLE room_members (
     room_id TEXT NOT NULL REFERENCES rooms (id) ON DELETE CASCADE,
     person_id TEXT NOT NULL REFERENCES people (id) ON DELETE CASCADE,
     role TEXT NOT NULL,
     -- Who came by an invite stays when the room turns private.
     invited INTEGER NOT NULL,
     joined_at INTEGER NOT NULL,
     PRIMARY KEY (room_id, person_id)
   ) STRICT, WITHOUT ROWID;
   CREATE INDEX room_members_by_person ON room_members (person_id);
   -- Who was put out comes back only by an invite that is newer.
   CREATE TABLE room_removals (
     room_id TEXT NOT NULL REFERENCES rooms (id) ON DELETE CASCADE,
     person_id TEXT NOT NULL REFERENCES people (id) ON DELETE CASCADE,
     at INTEGER NOT NULL,
     PRIMARY KEY (room_id, person_id)
   ) STRICT, WITHOUT ROWID;
   CREATE TABLE room_invites (
     code TEXT PRIMARY KEY,
     room_id TEXT NOT NULL REFERENCES rooms (id) ON DELETE CASCADE,
     role TEXT NOT NULL,
     max_uses INTEGER,
     uses INTEGER NOT NULL DEFAULT 0,
     created_at INTEGER NOT NULL,
     expires_at INTEGER
   ) STRICT;
   CREATE INDEX room_invites_of_room ON room_invites (room_id);
   -- The agents of a room.
   CREATE TABLE seats (
     id TEXT PRIMARY KEY,
     room_id TEXT NOT NULL REFERENCES rooms (id) ON DELETE CASCADE,
     label TEXT NOT NULL,
     kind TEXT,
     face TEXT,
     backend TEXT NOT NULL,
     runtime TEXT NOT NULL,
     auth_mode TEXT NOT NULL,
     status TEXT NOT NULL DEFAULT 'idle',
     plan_mode INTEGER NOT NULL DEFAULT 0,
     model_id TEXT NOT NULL DEFAULT 'auto',
     -- The tool's own conversation, which the next run goes on with.
     session_id TEXT,
     machine_id TEXT,
     -- The checkout or folder on the machine, and the part of it that the agent is limited to.
     repo_path TEXT,
     scope_path TEXT,
     repo_url TEXT,
     starting_ref TEXT,
     branch TEXT,
     pr_url TEXT,
     auto_create_pr INTEGER NOT NULL DEFAULT 0,
     -- Whether the next run still gets a map of the repository.
     seed_context INTEGER NOT NULL DEFAULT 0,
     cli_commands TEXT,
     usage TEXT,
     -- Who has control, and who gave the last instruction.
     driver_id TEXT REFERENCES people (id) ON DELETE SET NULL,
     instructed_by TEXT REFERENCES people (id) ON DELETE SET NULL,
     focus TEXT,
     created_by TEXT NOT NULL,
     created_at INTEGER NOT NULL
   ) STRICT;
   CREATE INDEX seats_of_room ON seats (room_id, created_at);
   CREATE INDEX seats_on_machine ON seats (machine_id);
   CREATE TABLE review_pings (
     id TEXT PRIMARY KEY,
     room_id TEXT NOT NULL REFERENCES rooms (id) ON DELETE CASCADE,
     actor_id TEXT NOT NULL,
     actor_name TEXT NOT NULL,
     -- Ids of people as JSON; null means everyone.
     targets TEXT,
     note TEXT,
     acks TEXT NOT NULL DEFAULT '[]',
     status TEXT NOT NULL DEFAULT 'open',
     created_at INTEGER NOT NULL
   ) STRICT;
   CREATE INDEX review_pings_of_room ON review_pings (room_id, status);`,
  // Who was made a viewer is raised only by a manager, or by an invite that is newer.
  `CREATE TABLE room_demotions (
     room_id TEXT NOT NULL REFERENCES rooms (id) ON DELETE CASCADE,
     person_id TEXT NOT NULL REFERENCES people (id) ON DELETE CASCADE,
     at INTEGER NOT NULL,
     PRIMARY KEY (room_id, person_id)
   ) STRICT, WITHOUT ROWID;
   INSERT INTO room_demotions SELECT room_id, person_id, unixepoch() * 1000 FROM room_members WHERE role = 'viewer';`,
  // Seats used to keep the id of a machine that was removed.
  'UPDATE seats SET machine_id = NULL WHERE machine_id NOT IN (SELECT id FROM machines);',
  'DROP INDEX rooms_of_org; CREATE INDEX rooms_of_org ON rooms (org_id, status, visibility, active_at, id);',
  'ALTER TABLE rooms ADD COLUMN slack_webhook TEXT;',
  // The origin of a folder that a person picked: null before its machine has told, empty for none.
  'ALTER TABLE seats ADD COLUMN origin_url TEXT;',
  // Unknown of the invites from before this column.
  'ALTER TABLE room_invites ADD COLUMN created_by TEXT;',
  // The runs that ended before their tool had taken anything in, as JSON: their messages go along with the next one.
  'ALTER TABLE seats ADD COLUMN unheard_runs TEXT;',
  // Who chose the conversation with which the agent goes on, where somebody did that by hand.
  'ALTER TABLE seats ADD COLUMN session_by TEXT;',
  // Finished work of which the agent is still to open its pull request by itself.
  'ALTER TABLE seats ADD COLUMN owes_pr INTEGER NOT NULL DEFAULT 0;',
  // Whether the agent's present conversation holds the notes that are the same for every message.
  'ALTER TABLE seats ADD COLUMN knows_notes INTEGER NOT NULL DEFAULT 0;',
  // Whether the agent's last run ended with questions to people.
  'ALTER TABLE seats ADD COLUMN asks INTEGER NOT NULL DEFAULT 0;',
  // Since when it waits for an answer, or for a yes to its plan.
  'ALTER TABLE seats ADD COLUMN asked_at INTEGER;',
  `CREATE TABLE told (
     agent_id TEXT NOT NULL REFERENCES seats (id) ON DELETE CASCADE,
     -- A thing that its conversation holds, and a hash of the words in which it was told that last.
     what TEXT NOT NULL,
     words TEXT NOT NULL,
     -- When the run began that was told it.
     at INTEGER NOT NULL,
     PRIMARY KEY (agent_id, what)
   ) STRICT, WITHOUT ROWID;
   -- Of older conversations nobody has noted it, so they are told everything once more.
   UPDATE seats SET knows_notes = 0;`,
  // How those from before the table stand now, the next look at GitHub tells.
  `INSERT OR IGNORE INTO pull_requests (org_id, url, repo_url, origin, owner_id, person_id, title, head, opened_at, noted_at)
     SELECT r.org_id, s.pr_url, substr(s.pr_url, 1, instr(s.pr_url, '/pull/') - 1), 'room', r.id,
       ifnull(s.instructed_by, s.created_by), r.name || ': ' || s.label, s.branch, r.active_at, r.active_at
     FROM seats s JOIN rooms r ON r.id = s.room_id WHERE s.pr_url LIKE '%/pull/%'`,
];

export const roomAdditions = [
  `-- Who has come by an invite: after they have left by themselves it lets them in again, however often it may be used.
   CREATE TABLE room_invite_guests (
     code TEXT NOT NULL REFERENCES room_invites (code) ON DELETE CASCADE,
     person_id TEXT NOT NULL REFERENCES people (id) ON DELETE CASCADE,
     PRIMARY KEY (code, person_id)
   ) STRICT, WITHOUT ROWID;`,
];
