/** Conversations with Ardix. Each is its asker's alone. */
import { type AskMessage, type AskThread, blankAskMessage } from '../../common/ask';
import type { Database } from '../core/database';
import { notFound } from '../core/failure';
import { insertRow } from '../core/insert-row';
import { newId } from '../core/secrets';
import { updateRow } from '../core/update-row';
import type { Tag } from '../memory/tags';
import { clip } from '../search/passages';
import type { Question } from './question';
import type { Asker } from './question-log';

export interface StoredMessage {
  message: AskMessage;
  /** For each of its sources. */
  places: Tag[][];
  correction: string | null;
  memory_id: string | null;
}

type MessageRow = Omit<StoredMessage, 'message' | 'places'> & { body: string; places: string };

const MAX_TITLE = 80;

const THREADS = `SELECT id, title, updated_at AS updatedAt,
    (SELECT count(*) FROM ask_messages WHERE thread_id = t.id) AS messageCount
  FROM ask_threads t WHERE org_id = @orgId AND person_id = @personId`;

export const threadsOf = (db: Database, asker: Asker): AskThread[] =>
  db.prepare<unknown[], AskThread>(`${THREADS} ORDER BY updated_at DESC, rowid DESC`).all(asker);

/** Anybody else's counts as absent. */
export function threadFor(db: Database, asker: Asker, id: string): AskThread {
  const thread = db.prepare<unknown[], AskThread>(`${THREADS} AND id = @id`).get({ ...asker, id });
  if (!thread) throw notFound('That conversation doesn’t exist any more.');
  return thread;
}

export function createThread(db: Database, { orgId, personId }: Asker, question: string): string {
  const id = newId('ath_');
  const title = clip(question.replace(/\s+/g, ' '), MAX_TITLE);
  insertRow(db, 'ask_threads', { id, org_id: orgId, person_id: personId, title, updated_at: Date.now() });
  return id;
}

export const deleteThread = (db: Database, id: string) => db.prepare('DELETE FROM ask_threads WHERE id = ?').run(id);

export function lastQuestionOf(db: Database, id: string): Question | undefined {
  const stored = db.prepare<[string], string | null>('SELECT intent FROM ask_threads WHERE id = ?').pluck().get(id);
  return stored ? JSON.parse(stored) : undefined;
}

export const saveQuestion = (db: Database, id: string, question: Question) =>
  updateRow(db, 'ask_threads', id, { intent: JSON.stringify(question) });

export function addToThread(
  db: Database,
  threadId: string,
  fields: Pick<AskMessage, 'role' | 'content'> & Partial<AskMessage>,
  places: Tag[][] = [],
): AskMessage {
  const message: AskMessage = { id: newId('amsg_'), threadId, ...blankAskMessage(), ...fields };
  const stored = { places: JSON.stringify(places), body: JSON.stringify(message) };
  insertRow(db, 'ask_messages', { id: message.id, thread_id: threadId, ...stored });
  updateRow(db, 'ask_threads', threadId, { updated_at: message.createdAt });
  return message;
}

const storedOf = ({ body, places, ...row }: MessageRow): StoredMessage => ({
  ...row,
  message: JSON.parse(body),
  places: JSON.parse(places),
});

/** All of them or the last few, oldest first. */
export const messagesOf = (db: Database, threadId: string, limit = -1): StoredMessage[] =>
  db
    .prepare<unknown[], MessageRow>('SELECT * FROM ask_messages WHERE thread_id = ? ORDER BY seq DESC LIMIT ?')
    .all(threadId, limit)
    .reverse()
    .map(storedOf);

const LEFT_OUT = 'What this answer had from places that aren’t open to you any more is left out.';

/** An answer without what the person may no longer read. */
export function asOpenNow({ message, places }: StoredMessage, reads: (tag: Tag) => boolean): AskMessage {
  const isOpen = (n: number) => places[n - 1]?.every(reads) ?? true;
  const sources = message.sources.filter(({ n }) => isOpen(n));
  const citations = message.citations.filter(isOpen);
  // A model was shown them all, and may tell of one without citing it.
  const [drawnOn, left] = message.provider ? [message.sources, sources] : [message.citations, citations];
  if (left.length === drawnOn.length) return { ...message, sources };
  const citesOpen = (part: string) => [...part.matchAll(/\[(\d+)\]/g)].every(([, n]) => isOpen(Number(n)));
  // Quotes and items of lists stand for themselves.
  const parts = message.provider || citations.length === 0 ? [] : message.content.split(/\n\n|\n(?=- )/);
  return { ...message, sources, citations, content: [...parts.filter(citesOpen), LEFT_OUT].join('\n\n') };
}

/** An answer that the person was given, with its question. */
export function answerFor(db: Database, asker: Asker, id: string): StoredMessage & { question: string } {
  const row = db
    .prepare<unknown[], MessageRow & { question: string }>(
      `SELECT m.*, (SELECT body ->> 'content' FROM ask_messages WHERE thread_id = t.id AND seq < m.seq
         AND body ->> 'role' = 'user' ORDER BY seq DESC LIMIT 1) AS question
       FROM ask_messages m JOIN ask_threads t ON t.id = m.thread_id
       WHERE m.id = @id AND t.org_id = @orgId AND t.person_id = @personId AND m.body ->> 'role' <> 'user'`,
    )
    .get({ ...asker, id });
  if (!row) throw notFound('That answer doesn’t exist any more.');
  return { ...storedOf(row), question: row.question };
}

export function saveFeedback(db: Database, { message, correction, memory_id }: StoredMessage): void {
  updateRow(db, 'ask_messages', message.id, { body: JSON.stringify(message), correction, memory_id });
}
