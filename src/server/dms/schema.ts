export const dmMigrations = [
  `CREATE TABLE direct_messages (
     id TEXT PRIMARY KEY,
     org_id TEXT NOT NULL REFERENCES orgs (id) ON DELETE CASCADE,
     sender_id TEXT NOT NULL REFERENCES people (id) ON DELETE CASCADE,
     recipient_id TEXT NOT NULL REFERENCES people (id) ON DELETE CASCADE,
     -- Both ids in the order of their characters: the same whoever wrote.
     pair TEXT NOT NULL,
     content TEXT NOT NULL,
     created_at INTEGER NOT NULL
   ) STRICT;
   CREATE UNIQUE INDEX direct_messages_in_order ON direct_messages (org_id, pair, created_at);
   -- One person's side of a conversation, so that an inbox never has to count messages.
   CREATE TABLE dm_inbox (
     org_id TEXT NOT NULL REFERENCES orgs (id) ON DELETE CASCADE,
     person_id TEXT NOT NULL REFERENCES people (id) ON DELETE CASCADE,
     peer_id TEXT NOT NULL REFERENCES people (id) ON DELETE CASCADE,
     last_message_id TEXT NOT NULL,
     -- The peer's messages since the person's read mark.
     unread INTEGER NOT NULL,
     PRIMARY KEY (org_id, person_id, peer_id)
   ) STRICT, WITHOUT ROWID;`,
];

/** For some versions the step below was the second one above, so their data says that it is done under that name. */
export const movedMigrations = [
  "UPDATE migrations SET family = 'unread-dms', step = 0 WHERE family = 'dms' AND step = 1;",
];

/** Apart from the others, so that a server from before them still starts on this data. */
export const unreadMigrations = [
  `-- When the person is told of what they haven't read; null once they are, or have read it.
   ALTER TABLE dm_inbox ADD COLUMN tell_at INTEGER;
   CREATE INDEX dms_to_tell ON dm_inbox (tell_at) WHERE tell_at IS NOT NULL;`,
];
