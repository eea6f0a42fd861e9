export const jobMigrations = [
  `CREATE TABLE jobs (
     id TEXT PRIMARY KEY,
     origin TEXT NOT NULL,
     -- The run's room_id and agent_id.
     owner_id TEXT NOT NULL,
     agent_id TEXT NOT NULL,
     org_id TEXT NOT NULL REFERENCES orgs (id) ON DELETE CASCADE,
     person_id TEXT NOT NULL,
     backend TEXT NOT NULL,
     model_id TEXT NOT NULL,
     -- Null for this server.
     machine_id TEXT,
     repo_url TEXT,
     starting_ref TEXT,
     branch TEXT,
     not_before INTEGER NOT NULL,
     priority INTEGER NOT NULL,
     group_id TEXT NOT NULL,
     time_limit_ms INTEGER NOT NULL,
     -- 'waiting', 'preparing', 'running', 'delivering', then how it ended: 'done', 'failed' or 'cancelled'.
     step TEXT NOT NULL DEFAULT 'waiting',
     -- The reasons to wait that its owner has heard, with a blank after each.
     heard_reasons TEXT NOT NULL DEFAULT '',
     run_id TEXT,
     -- When the run's time is up.
     deadline_at INTEGER,
     was_interrupted INTEGER NOT NULL DEFAULT 0,
     -- Its run began among changes that an earlier one left.
     found_changes INTEGER NOT NULL DEFAULT 0,
     -- Set before its push: afterwards the checkout shows nothing new.
     has_changes INTEGER NOT NULL DEFAULT 0,
     usage TEXT,
     started_at INTEGER,
     ended_at INTEGER
   ) STRICT;
   CREATE INDEX jobs_by_step ON jobs (step, not_before) WHERE ended_at IS NULL;
   CREATE INDEX jobs_of_owner ON jobs (owner_id, agent_id);
   CREATE INDEX jobs_of_org ON jobs (org_id);
   CREATE UNIQUE INDEX job_of_run ON jobs (run_id);
   CREATE TABLE job_places (
     -- On this server also the id of the hosted agent.
     id TEXT PRIMARY KEY,
     owner_id TEXT NOT NULL,
     agent_id TEXT NOT NULL,
     org_id TEXT NOT NULL REFERENCES orgs (id) ON DELETE CASCADE,
     machine_id TEXT NOT NULL,
     is_hosted INTEGER NOT NULL,
     -- Null until it has been prepared once.
     folder TEXT,
     repo_url TEXT,
     branch TEXT,
     -- Set before the branch's first push.
     has_work INTEGER NOT NULL,
     -- The last conversation, and the tool that it belongs to.
     session_id TEXT,
     session_backend TEXT,
     -- Its owner has given it up; it goes with its last job.
     is_released INTEGER NOT NULL DEFAULT 0,
     UNIQUE (owner_id, agent_id)
   ) STRICT;
   CREATE INDEX job_places_of_org ON job_places (org_id);`,
  `ALTER TABLE job_places ADD COLUMN origin TEXT NOT NULL DEFAULT '';
   -- Nothing there is ever delivered: only commits are worth keeping.
   ALTER TABLE job_places ADD COLUMN is_scratch INTEGER NOT NULL DEFAULT 0;
   UPDATE job_places SET origin = ifnull((SELECT origin FROM jobs WHERE owner_id = job_places.owner_id LIMIT 1), '');`,
  'ALTER TABLE jobs ADD COLUMN head_before TEXT;',
  `-- Of a place that is to go: how often that has failed, and when it is tried again.
   ALTER TABLE job_places ADD COLUMN removal_tries INTEGER NOT NULL DEFAULT 0;
   ALTER TABLE job_places ADD COLUMN removal_at INTEGER NOT NULL DEFAULT 0;`,
  `-- Of a job that has ended: its run was done and its work only couldn't be delivered, which may still be made up for.
   ALTER TABLE jobs ADD COLUMN can_deliver INTEGER NOT NULL DEFAULT 0;`,
  `-- Where finished work lies that can still be delivered, as JSON, once its agent has another place.
   ALTER TABLE jobs ADD COLUMN left_place TEXT;
   UPDATE jobs SET can_deliver = 0 WHERE can_deliver = 1 AND EXISTS (
     SELECT 1 FROM jobs later WHERE later.owner_id = jobs.owner_id AND later.agent_id = jobs.agent_id
       AND later.run_id IS NOT NULL AND later.rowid > jobs.rowid);
   -- An automation's run doesn't wait for its machine any more, once it hears again that this is away.
   UPDATE jobs SET heard_reasons = replace(heard_reasons, 'delivering_away ', '')
   WHERE ended_at IS NULL AND origin = 'automation';`,
  `-- Where the job's work lies. A place that its agent has left stays a row, with its own id as agent_id.
   ALTER TABLE jobs ADD COLUMN place_id TEXT;
   INSERT OR IGNORE INTO job_places (id, origin, owner_id, agent_id, org_id, machine_id, is_hosted, folder, repo_url,
     branch, has_work, is_scratch, session_id, session_backend)
   SELECT left_place ->> 'id', left_place ->> 'origin', left_place ->> 'owner_id', left_place ->> 'id',
     left_place ->> 'org_id', left_place ->> 'machine_id', left_place ->> 'is_hosted', left_place ->> 'folder',
     left_place ->> 'repo_url', left_place ->> 'branch', left_place ->> 'has_work', left_place ->> 'is_scratch',
     left_place ->> 'session_id', left_place ->> 'session_backend'
   FROM jobs WHERE left_place IS NOT NULL;
   UPDATE job_places SET agent_id = id WHERE id IN (SELECT left_place ->> 'id' FROM jobs);
   UPDATE jobs SET place_id = ifnull(left_place ->> 'id',
     (SELECT id FROM job_places p WHERE p.owner_id = jobs.owner_id AND p.agent_id = jobs.agent_id))
   WHERE can_deliver = 1 OR (ended_at IS NULL AND step IN ('running', 'delivering'));
   ALTER TABLE jobs DROP COLUMN left_place;`,
  `-- Whether an agent has begun to work there since its last push.
   ALTER TABLE job_places ADD COLUMN is_unpushed INTEGER NOT NULL DEFAULT 0;
   UPDATE job_places SET is_unpushed = 1 WHERE EXISTS (SELECT 1 FROM jobs WHERE place_id = job_places.id
     AND rowid = (SELECT max(rowid) FROM jobs WHERE place_id = job_places.id)
     -- It ran, and its push, if it came to that, has found nothing new either.
     AND run_id IS NOT NULL AND has_changes = 0 AND NOT (step = 'done' AND head_before IS NOT NULL));`,
];

export const jobAdditions = [
  'ALTER TABLE jobs ADD COLUMN cut_offs INTEGER NOT NULL DEFAULT 0;',
  `-- The run that did the work, once another one has to commit it.
   ALTER TABLE jobs ADD COLUMN worked_run_id TEXT;`,
  "ALTER TABLE jobs ADD COLUMN refusal TEXT NOT NULL DEFAULT '';",
];
