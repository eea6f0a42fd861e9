export const spaceMigrations = [
  `-- The default space has a row only once something was set for it.
   CREATE TABLE spaces (
     room_id TEXT NOT NULL REFERENCES rooms (id) ON DELETE CASCADE,
     id TEXT NOT NULL,
     name TEXT NOT NULL,
     ambient INTEGER NOT NULL DEFAULT 0,
     created_at INTEGER NOT NULL,
     removed_at INTEGER,
     PRIMARY KEY (room_id, id)
   ) STRICT;
   CREATE UNIQUE INDEX space_names ON spaces (room_id, name) WHERE removed_at IS NULL;
   -- The messages that people see as posts: a post to several agents once, and of a run its last reply.
   CREATE TABLE space_posts (
     room_id TEXT NOT NULL REFERENCES rooms (id) ON DELETE CASCADE,
     ts INTEGER NOT NULL,
     message_id TEXT NOT NULL,
     space_id TEXT NOT NULL,
     thread_id TEXT,
     PRIMARY KEY (room_id, ts)
   ) STRICT, WITHOUT ROWID;
   CREATE INDEX posts_of_space ON space_posts (room_id, space_id, ts);
   CREATE INDEX posts_of_thread ON space_posts (room_id, thread_id, ts) WHERE thread_id IS NOT NULL;
   INSERT INTO space_posts
     SELECT room_id, ts, id, ifnull(body ->> '$.space.spaceId', 'general'), body ->> '$.space.threadId'
     FROM messages
     WHERE sender_id IS NOT NULL AND body ->> '$.space.origin' = 'space' AND room_id IN (SELECT id FROM rooms);`,
];
