/*
 * Holds the SQL that sets up and later changes the tables for questions, answers, their log, the
 * search in messages and issues, and the unasked decisions. A searchable row and its entry in the
 * full-text index share one number, seq in the table and rowid in the index, and triggers delete
 * the entry along with the row. Changed issues are only marked stale here; their text is not put
 * into the index by these triggers. The additions read message_index and issue_index, so they can
 * run only after the migrations that create those.
 */
import { createIndexSql } from '../search/search-index';

/**
 * The steps depend on their order: the second alters a table of the first, and the fourth drops
 * the index that the third creates. The first also takes in what exists already. Existing issues
 * are entered as stale, and older_messages gets one row with the range still to be read: (0, 1200)
 * if the last rowid is 1200, and no row if there are no messages. ask_log refers to neither a
 * thread nor a person, so its rows outlast both and go only with the workspace.
 */
export const askMigrations = [
  `CREATE TABLE ask_settings (
     org_id TEXT PRIMARY KEY REFERENCES orgs (id) ON DELETE CASCADE,
     options TEXT NOT NULL
   ) STRICT;
   CREATE TABLE ask_threads (
     id TEXT PRIMARY KEY,
     org_id TEXT NOT NULL REFERENCES orgs (id) ON DELETE CASCADE,
     person_id TEXT NOT NULL REFERENCES people (id) ON DELETE CASCADE,
     title TEXT NOT NULL,
     -- What its last question was about, for the next one. JSON.
     intent TEXT,
     updated_at INTEGER NOT NULL
   ) STRICT;
   CREATE INDEX ask_threads_of_person ON ask_threads (org_id, person_id, updated_at);
   CREATE TABLE ask_messages (
     seq INTEGER PRIMARY KEY,
     id TEXT NOT NULL UNIQUE,
     thread_id TEXT NOT NULL REFERENCES ask_threads (id) ON DELETE CASCADE,
     -- For each of an answer's sources, the scopes that it came from. JSON.
     places TEXT NOT NULL,
     correction TEXT,
     -- The proposal that the correction became.
     memory_id TEXT,
     -- The whole message as the pages read it.
     body TEXT NOT NULL
   ) STRICT;
   CREATE INDEX ask_messages_of_thread ON ask_messages (thread_id);
   -- Every question, wherever it was asked. It outlives its conversation.
   CREATE TABLE ask_log (
     seq INTEGER PRIMARY KEY AUTOINCREMENT,
     org_id TEXT NOT NULL REFERENCES orgs (id) ON DELETE CASCADE,
     person_id TEXT NOT NULL,
     created_at INTEGER NOT NULL,
     -- Whether it counts towards the daily limit.
     counts INTEGER NOT NULL DEFAULT 1,
     -- Null while it is being answered.
     outcome TEXT,
     citation_count INTEGER NOT NULL DEFAULT 0,
     latency_ms INTEGER NOT NULL DEFAULT 0,
     question TEXT NOT NULL
   ) STRICT;
   CREATE INDEX ask_log_of_org ON ask_log (org_id, created_at);
   -- The messages that Ardix may search. Their texts stay in the transcript.
   CREATE TABLE captured_messages (
     -- Its row in the index.
     seq INTEGER PRIMARY KEY,
     message_id TEXT NOT NULL UNIQUE,
     room_id TEXT NOT NULL REFERENCES rooms (id) ON DELETE CASCADE,
     -- An agent's chat, a space or a thread.
     conversation TEXT NOT NULL,
     ts INTEGER NOT NULL,
     author_name TEXT NOT NULL,
     -- Who wrote it, or had the agent write it.
     person_id TEXT,
     run_id TEXT,
     only_asks INTEGER NOT NULL
   ) STRICT;
   CREATE INDEX captured_in_order ON captured_messages (room_id, conversation, ts);
   CREATE INDEX captured_of_run ON captured_messages (run_id) WHERE run_id IS NOT NULL;
   ${createIndexSql('message_index')}
   CREATE TRIGGER unindex_message AFTER DELETE ON captured_messages
     BEGIN DELETE FROM message_index WHERE rowid = old.seq; END;
   -- The rows of the transcript from before the index that are still to be looked at.
   CREATE TABLE older_messages (after_row INTEGER NOT NULL, last_row INTEGER NOT NULL) STRICT;
   INSERT INTO older_messages SELECT 0, rowid FROM messages ORDER BY rowid DESC LIMIT 1;
   CREATE TABLE indexed_issues (
     -- Its row in the index.
     seq INTEGER PRIMARY KEY,
     issue_id TEXT NOT NULL UNIQUE REFERENCES issues (id) ON DELETE CASCADE,
     org_id TEXT NOT NULL,
     is_stale INTEGER NOT NULL DEFAULT 1
   ) STRICT;
   CREATE INDEX stale_issues ON indexed_issues (org_id) WHERE is_stale = 1;
   ${createIndexSql('issue_index')}
   INSERT INTO indexed_issues (issue_id, org_id) SELECT id, org_id FROM issues;
   CREATE TRIGGER index_new_issue AFTER INSERT ON issues
     BEGIN INSERT INTO indexed_issues (issue_id, org_id) VALUES (new.id, new.org_id); END;
   CREATE TRIGGER index_changed_issue AFTER UPDATE OF title, description, writeup_md ON issues
     BEGIN UPDATE indexed_issues SET is_stale = 1 WHERE issue_id = new.id; END;
   CREATE TRIGGER unindex_issue AFTER DELETE ON indexed_issues BEGIN DELETE FROM issue_index WHERE rowid = old.seq; END;
   CREATE TABLE ambient_decisions (
     seq INTEGER PRIMARY KEY AUTOINCREMENT,
     room_id TEXT NOT NULL REFERENCES rooms (id) ON DELETE CASCADE,
     space_id TEXT NOT NULL,
     reason TEXT NOT NULL,
     confidence REAL,
     created_at INTEGER NOT NULL,
     -- The judged post, unless it is off the record. JSON.
     messages TEXT NOT NULL
   ) STRICT;
   CREATE INDEX ambient_decisions_of_room ON ambient_decisions (room_id);`,
  // The sentence of what went wrong, with the reason "error".
  'ALTER TABLE ambient_decisions ADD COLUMN cause TEXT',
  // What people have posted in a time.
  `CREATE INDEX posts_by_time ON captured_messages (ts) WHERE run_id IS NULL AND only_asks = 0
     AND (conversation GLOB 'space:*' OR conversation GLOB 'thread:*');`,
  // They were read in another form.
  'UPDATE ask_threads SET intent = NULL; DROP INDEX posts_by_time',
];

/** The first letters of Thai and Lao, of Burmese and of Khmer, and those behind the last. */
const UNSPACED = '(VALUES (char(0xe00), char(0xf00)), (char(0x1000), char(0x10a0)), (char(0x1780), char(0x1800)))';
/**
 * Selects the rows with a word that begins in one of the ranges. Text compares from its first
 * letter, so a word starting with 0xe01 lies between 0xe00 and 0xf00, whatever follows; the upper
 * bound is not included. DISTINCT is needed because a row can have many such words. SQLite keeps
 * the order of tables in a CROSS JOIN, so it goes through the three ranges and looks up the words
 * in each, instead of reading every word.
 */
const unspacedIn = (words: string) =>
  `SELECT DISTINCT doc FROM ${UNSPACED} script CROSS JOIN ${words} ON term >= script.column1 AND term < script.column2`;

/**
 * The fts5vocab tables give a row for each occurrence of a word, with the number of the indexed
 * row in doc. They serve this one pass and are dropped at its end. Memories and messages are
 * numbered separately, so is_memory has to tell whose seq is meant. Issues need no entry in
 * unspaced_texts: marking them stale sends them down the path that changed issues take anyway.
 */
export const askAdditions = [
  `-- The rows of both indexes that have whole sentences as one word, as no blanks stand in them.
   CREATE TABLE unspaced_texts (is_memory INTEGER NOT NULL, seq INTEGER NOT NULL) STRICT;
   CREATE VIRTUAL TABLE memory_words USING fts5vocab(memory_index, instance);
   CREATE VIRTUAL TABLE message_words USING fts5vocab(message_index, instance);
   CREATE VIRTUAL TABLE issue_words USING fts5vocab(issue_index, instance);
   INSERT INTO unspaced_texts SELECT 1, doc FROM (${unspacedIn('memory_words')});
   INSERT INTO unspaced_texts SELECT 0, doc FROM (${unspacedIn('message_words')});
   UPDATE indexed_issues SET is_stale = 1 WHERE seq IN (${unspacedIn('issue_words')});
   DROP TABLE memory_words;
   DROP TABLE message_words;
   DROP TABLE issue_words;`,
];
