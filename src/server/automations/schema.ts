export const automationMigrations = [
  `CREATE TABLE automations (
     id TEXT PRIMARY KEY,
     org_id TEXT NOT NULL REFERENCES orgs (id) ON DELETE CASCADE,
     owner_id TEXT NOT NULL,
     -- Whose rights the runs have: whoever last changed what they do.
     actor_id TEXT NOT NULL,
     -- One of the two has left the workspace.
     is_orphaned INTEGER NOT NULL DEFAULT 0,
     -- Nobody sees it any more, and its history is being removed.
     is_deleted INTEGER NOT NULL DEFAULT 0,
     enabled INTEGER NOT NULL,
     notification_only INTEGER NOT NULL,
     name TEXT NOT NULL,
     mode TEXT NOT NULL,
     backend TEXT NOT NULL,
     model_id TEXT NOT NULL,
     machine_id TEXT,
     room_id TEXT,
     agent_id TEXT,
     tool_scopes TEXT NOT NULL,
     max_runs_per_day INTEGER NOT NULL,
     approval_ttl_hours INTEGER NOT NULL,
     max_run_minutes INTEGER NOT NULL,
     prompt_version INTEGER NOT NULL DEFAULT 1,
     updated_at INTEGER NOT NULL,
     actions TEXT NOT NULL,
     prompt TEXT NOT NULL
   ) STRICT;
   CREATE INDEX automations_of_org ON automations (org_id);
   CREATE INDEX deleted_automations ON automations (id) WHERE is_deleted = 1;

   -- One question to an outside service, for all triggers that listen with the same settings.
   CREATE TABLE automation_feeds (
     id TEXT PRIMARY KEY,
     connection_id TEXT NOT NULL REFERENCES connections (id) ON DELETE CASCADE,
     slug TEXT NOT NULL,
     settings TEXT NOT NULL,
     -- How far it has read, as JSON; null before the first look.
     place TEXT,
     failures INTEGER NOT NULL DEFAULT 0,
     next_look_at INTEGER NOT NULL,
     UNIQUE (connection_id, slug, settings)
   ) STRICT;
   CREATE INDEX automation_feeds_by_time ON automation_feeds (next_look_at);
   CREATE TABLE automation_seen (
     feed_id TEXT NOT NULL REFERENCES automation_feeds (id) ON DELETE CASCADE,
     item_id TEXT NOT NULL,
     state TEXT NOT NULL,
     seen_at INTEGER NOT NULL,
     PRIMARY KEY (feed_id, item_id)
   ) STRICT, WITHOUT ROWID;

   CREATE TABLE automation_triggers (
     id TEXT PRIMARY KEY,
     automation_id TEXT NOT NULL REFERENCES automations (id) ON DELETE CASCADE,
     enabled INTEGER NOT NULL,
     -- Its kind with what that needs, as JSON.
     settings TEXT NOT NULL,
     -- When its rule or zone last changed.
     anchor_at INTEGER NOT NULL,
     -- These two are set only while it and its automation are on.
     next_run_at INTEGER,
     feed_id TEXT REFERENCES automation_feeds (id) ON DELETE SET NULL,
     -- Its feed has been looked at since it joined: what comes now is new to it.
     is_listening INTEGER NOT NULL DEFAULT 0,
     is_failing INTEGER NOT NULL DEFAULT 0,
     last_fired_at INTEGER
   ) STRICT;
   CREATE INDEX automation_triggers_of_automation ON automation_triggers (automation_id);
   CREATE INDEX automation_triggers_by_time ON automation_triggers (next_run_at) WHERE next_run_at IS NOT NULL;
   CREATE INDEX automation_triggers_of_feed ON automation_triggers (feed_id) WHERE feed_id IS NOT NULL;

   CREATE TABLE automation_runs (
     seq INTEGER PRIMARY KEY,
     -- Of a fresh agent also the owner of its jobs and its transcript.
     id TEXT NOT NULL UNIQUE,
     automation_id TEXT NOT NULL REFERENCES automations (id) ON DELETE CASCADE,
     org_id TEXT NOT NULL,
     trigger_id TEXT,
     source TEXT NOT NULL,
     scheduled_for INTEGER,
     concurrency_key TEXT,
     status TEXT NOT NULL DEFAULT 'queued',
     -- 'waiting' for its turn, with its 'agent', 'asking' a person, 'calling' what they approved; null when it is over.
     step TEXT DEFAULT 'waiting',
     backend TEXT NOT NULL,
     -- Where a room's agent does it.
     room_id TEXT,
     job_id TEXT,
     -- The agent's latest run.
     turn_id TEXT,
     time_left_ms INTEGER,
     deadline_at INTEGER,
     created_at INTEGER NOT NULL,
     started_at INTEGER,
     finished_at INTEGER,
     summary TEXT,
     error TEXT,
     -- The automation's settings when it began, and the event that started it, as JSON.
     settings TEXT,
     event TEXT,
     -- What its agent is to be told when it goes on after an approval.
     answer TEXT,
     output TEXT
   ) STRICT;
   CREATE INDEX automation_runs_in_order ON automation_runs (automation_id, seq);
   CREATE INDEX automation_runs_by_time ON automation_runs (automation_id, created_at);
   CREATE INDEX automation_runs_of_org ON automation_runs (org_id, created_at);
   CREATE INDEX live_automation_runs ON automation_runs (automation_id, step) WHERE step IS NOT NULL;
   CREATE UNIQUE INDEX automation_run_of_time ON automation_runs (trigger_id, scheduled_for)
     WHERE scheduled_for IS NOT NULL;

   -- The runs of an agent that make up an automation's run.
   CREATE TABLE automation_turns (
     id TEXT PRIMARY KEY,
     run_id TEXT NOT NULL REFERENCES automation_runs (id) ON DELETE CASCADE,
     prompt TEXT NOT NULL
   ) STRICT;
   CREATE INDEX automation_turns_of_run ON automation_turns (run_id);

   CREATE TABLE automation_approvals (
     id TEXT PRIMARY KEY,
     run_id TEXT NOT NULL REFERENCES automation_runs (id) ON DELETE CASCADE,
     provider TEXT NOT NULL,
     tool TEXT NOT NULL,
     connection_id TEXT NOT NULL,
     is_pending INTEGER NOT NULL DEFAULT 1,
     created_at INTEGER NOT NULL,
     expires_at INTEGER NOT NULL,
     args TEXT NOT NULL
   ) STRICT;
   CREATE INDEX automation_approvals_of_run ON automation_approvals (run_id);
   CREATE INDEX pending_automation_approvals ON automation_approvals (expires_at) WHERE is_pending = 1;

   CREATE TABLE automation_artifacts (
     -- Also the name of the file on disk.
     id TEXT PRIMARY KEY,
     run_id TEXT NOT NULL REFERENCES automation_runs (id) ON DELETE CASCADE,
     path TEXT NOT NULL,
     mime TEXT NOT NULL,
     size INTEGER NOT NULL,
     UNIQUE (run_id, path)
   ) STRICT;

   CREATE TABLE automation_deliveries (
     seq INTEGER PRIMARY KEY,
     id TEXT NOT NULL UNIQUE,
     automation_id TEXT NOT NULL,
     run_id TEXT NOT NULL REFERENCES automation_runs (id) ON DELETE CASCADE,
     channel TEXT NOT NULL,
     status TEXT NOT NULL DEFAULT 'pending',
     attempts INTEGER NOT NULL DEFAULT 0,
     -- Null when nothing more is tried.
     next_try_at INTEGER,
     last_error TEXT,
     sent_at INTEGER,
     created_at INTEGER NOT NULL,
     -- The action with its texts filled in, as JSON.
     letter TEXT NOT NULL
   ) STRICT;
   CREATE INDEX automation_deliveries_in_order ON automation_deliveries (automation_id, seq);
   CREATE INDEX automation_deliveries_of_run ON automation_deliveries (run_id);
   CREATE INDEX open_automation_deliveries ON automation_deliveries (next_try_at) WHERE next_try_at IS NOT NULL;

   CREATE TABLE automation_activity (
     seq INTEGER PRIMARY KEY AUTOINCREMENT,
     automation_id TEXT NOT NULL REFERENCES automations (id) ON DELETE CASCADE,
     kind TEXT NOT NULL,
     message TEXT,
     run_id TEXT,
     created_at INTEGER NOT NULL
   ) STRICT;
   CREATE INDEX automation_activity_in_order ON automation_activity (automation_id, seq);

   CREATE TABLE automation_uploads (
     -- Also the name of the file on disk.
     id TEXT PRIMARY KEY,
     person_id TEXT NOT NULL,
     name TEXT NOT NULL,
     mime TEXT NOT NULL,
     size INTEGER NOT NULL,
     -- When it came, or an automation last stopped naming it.
     touched_at INTEGER NOT NULL
   ) STRICT;
   CREATE TABLE automation_files (
     automation_id TEXT NOT NULL REFERENCES automations (id) ON DELETE CASCADE,
     upload_id TEXT NOT NULL REFERENCES automation_uploads (id),
     PRIMARY KEY (automation_id, upload_id)
   ) STRICT, WITHOUT ROWID;
   CREATE INDEX automation_files_by_upload ON automation_files (upload_id);`,
  `-- Who last saved the instructions.
   ALTER TABLE automations ADD COLUMN prompt_by TEXT;
   UPDATE automations SET prompt_by = actor_id;`,
  `-- Each skill that the instructions name, in the revision that was there when they were saved.
   CREATE TABLE automation_skills (
     automation_id TEXT NOT NULL REFERENCES automations (id) ON DELETE CASCADE,
     skill_id TEXT NOT NULL REFERENCES skills (id) ON DELETE CASCADE,
     revision INTEGER NOT NULL,
     PRIMARY KEY (automation_id, skill_id)
   ) STRICT, WITHOUT ROWID;
   CREATE INDEX automations_with_skill ON automation_skills (skill_id, revision);
   INSERT INTO automation_skills SELECT a.id, s.id, s.revision FROM automations a JOIN skills s
     ON instr(replace(a.prompt, '\\', ''), '(id ' || s.id || ')') > 0 WHERE instr(a.prompt, 'Use the skill') > 0;`,
  `-- Who last chose the settings, the text of a skill, and what its posts say. Where several people have had a hand in an
   -- automation nobody noted which was whose: its runs have only what the team shares until somebody takes it over.
   ALTER TABLE automations ADD COLUMN settings_by TEXT NOT NULL DEFAULT '';
   ALTER TABLE automations ADD COLUMN actions_by TEXT NOT NULL DEFAULT '';
   ALTER TABLE automation_skills ADD COLUMN chooser_id TEXT NOT NULL DEFAULT '';
   UPDATE automations SET actions_by = actor_id, settings_by = iif(EXISTS (
     SELECT 1 FROM automation_activity WHERE automation_id = automations.id AND message LIKE 'Runs now act as %'),
     'unknown', actor_id);
   UPDATE automation_skills SET chooser_id = (SELECT settings_by FROM automations WHERE id = automation_id);
   -- Those that an agent made, and that their person hasn't resumed or written anew.
   UPDATE automations SET prompt_by = '', settings_by = '' WHERE prompt_version = 1 AND EXISTS (
     SELECT 1 FROM automation_activity a JOIN people p ON p.id = owner_id WHERE automation_id = automations.id
       AND kind = 'created' AND message LIKE '%, for ' || p.name || ', created the automation.')
     AND NOT EXISTS (SELECT 1 FROM automation_activity a JOIN people p ON p.id = owner_id
       WHERE automation_id = automations.id AND kind = 'resumed' AND message = p.name || ' resumed the automation.');`,
  `-- Why it can't start runs, in a sentence.
   ALTER TABLE automation_triggers ADD COLUMN failure TEXT;
   -- Events of a flood that a rule has yet to sum up, and the latest of them as JSON.
   ALTER TABLE automation_triggers ADD COLUMN held_count INTEGER NOT NULL DEFAULT 0;
   ALTER TABLE automation_triggers ADD COLUMN held_event TEXT;
   -- Of whoever last saved it, for runs that no schedule starts.
   ALTER TABLE automations ADD COLUMN timezone TEXT;`,
  // For what a team did in a time.
  'CREATE INDEX automation_runs_by_end ON automation_runs (org_id, ifnull(finished_at, created_at));',
];

/** In a list of their own, so that servers from before still start on the data. */
export const historyMigrations = [
  `-- When a run that has begun, or failed before it could, counts for the daily limit: at the time that it stands for,
   -- unless that was a day or more before. Else one that begins late once would put off those of all later days.
   ALTER TABLE automation_runs ADD COLUMN counted_at INTEGER AS (CASE
     WHEN started_at IS NULL AND status <> 'failed' THEN NULL
     WHEN ifnull(started_at, created_at) - scheduled_for < 86400000 THEN scheduled_for
     ELSE ifnull(started_at, created_at) END);
   CREATE INDEX automation_runs_counted ON automation_runs (automation_id, counted_at) WHERE counted_at IS NOT NULL;
   DROP INDEX automation_runs_by_time;`,
  `-- What people decided or changed stays, and is found behind all that runs did.
   ALTER TABLE automation_activity ADD COLUMN is_decision INTEGER NOT NULL DEFAULT 0;
   UPDATE automation_activity SET is_decision = 1 WHERE message LIKE '% cancelled the run.' OR kind IN ('created', 'updated',
     'paused', 'resumed', 'trigger_added', 'trigger_updated', 'trigger_removed', 'run_queued', 'approval_approved',
     'approval_denied');
   CREATE INDEX automation_activity_by_sort ON automation_activity (automation_id, is_decision, seq);
   DROP INDEX automation_activity_in_order;`,
];

export const automationAdditions = [
  `-- Whose words the posts of rules hold, of which only the author's name was noted.
   WITH posts AS MATERIALIZED (
     SELECT m.id, settings, event, turn_id FROM automation_deliveries d JOIN automation_runs r ON r.id = d.run_id
       JOIN messages m ON m.room_id = letter ->> '$.roomId' AND ts BETWEEN d.sent_at - 1000 AND d.sent_at
     WHERE channel = 'space' AND d.status = 'sent' AND m.body ->> '$.space.rule.name' = settings ->> '$.name')
   INSERT OR IGNORE INTO message_authors
     SELECT id, coalesce(settings ->> '$.actions_by', settings ->> '$.actor_id', '') FROM posts
     UNION SELECT id, '' FROM posts WHERE event IS NOT NULL
     UNION SELECT id, person_id FROM posts JOIN voices ON run_id = turn_id;`,
];
