/** The index of messages. Each stands in it with its author, its date and the messages beside it. */

import type { ChatMessage } from '../../../common/chat';
import { typedText } from '../../../common/markdown-escapes';
import { type PostPlace, spaceIdOf } from '../../../common/spaces';
import type { Database } from '../../core/database';
import { insertRow } from '../../core/insert-row';
import { maskSecrets } from '../../masking/mask-secrets';
import { roomById } from '../../rooms/room';
import { messageRow } from '../../runs/messages';
import { visualText } from '../../runs/visual-text';
import { indexText, type SearchIndex } from '../../search/search-index';
import { dayOf } from '../../search/words';

export interface CapturedRow {
  seq: number;
  message_id: string;
  room_id: string;
  conversation: string;
  ts: number;
  author_name: string;
  person_id: string | null;
  run_id: string | null;
  only_asks: number;
}

const MAX_TEXT = 12_000;
const MAX_NEIGHBOUR = 2000;

export const messageIndex = (db: Database, orgId: string): SearchIndex => ({ db, table: 'message_index', orgId });

/** A message's words as they are searched and quoted. Masked before the cut, which could leave half of a secret. */
export function plainText({ role, space, content }: ChatMessage): string {
  const read = content.slice(0, 2 * MAX_TEXT);
  return maskSecrets(role === 'user' ? typedText({ content: read, space }) : read).slice(0, MAX_TEXT);
}

const RUN_START = '(SELECT started_at FROM runs WHERE id = @run_id)';

/**
 * What an agent has shown since its last words before these. It is looked for by the room's order, from there on: a long
 * run has thousands of messages, and nearly all of them are older.
 */
function figuresOf(db: Database, captured: CapturedRow): string {
  if (!captured.run_id) return '';
  const lastWords = `SELECT ts FROM captured_messages WHERE room_id = @room_id AND conversation = @conversation
    AND ts < @ts AND ts >= ${RUN_START} AND +run_id = @run_id ORDER BY ts DESC LIMIT 1`;
  const shown = db
    .prepare<unknown[], string>(
      `SELECT body -> '$.ui' FROM messages WHERE room_id = @room_id AND ts < @ts
       AND ts >= ifnull((${lastWords}), ${RUN_START}) AND +run_id = @run_id AND call_id IS NULL
       AND body -> '$.ui' IS NOT NULL ORDER BY ts`,
    )
    .pluck()
    .all(captured);
  return shown.map((ui) => visualText(JSON.parse(ui))).join('\n\n');
}

/** An agent's words come with the figures that it has shown above them. Each row of a table is a few words then. */
export function textOf(db: Database, captured: CapturedRow): string {
  const row = messageRow(db, captured.message_id);
  if (!row) return '';
  const message: ChatMessage = JSON.parse(row.body);
  const figures = figuresOf(db, captured);
  if (!figures) return plainText(message);
  const lines = figures
    .replace(/^\| ---.*\n/gm, '')
    .replace(/^\| (?: \| )?(.*) \|$/gm, (_, cells) => `${cells.replaceAll(' | ', ', ')};`);
  return plainText({ ...message, content: `${message.content}\n\n${lines}` });
}

export const capturedAt = (db: Database, seq: number) =>
  db.prepare<[number], CapturedRow>('SELECT * FROM captured_messages WHERE seq = ?').get(seq);

export const capturedOf = (db: Database, messageId: string) =>
  db.prepare<[string], CapturedRow>('SELECT * FROM captured_messages WHERE message_id = ?').get(messageId);

const THREAD = 'thread:';
const MAX_REPLIES = 200;

/** Where a post stands, or else the agent whose chat it is. */
export function conversationOf(place: PostPlace | undefined, agentId = ''): string {
  if (!place) return agentId;
  return place.threadId ? THREAD + place.threadId : `space:${spaceIdOf(place)}`;
}

const nearest = (db: Database, row: CapturedRow, side: 'before' | 'after') =>
  db
    .prepare<unknown[], CapturedRow>(
      `SELECT * FROM captured_messages WHERE room_id = ? AND conversation = ?
       AND ${side === 'before' ? 'ts < ? ORDER BY ts DESC' : 'ts > ? ORDER BY ts'} LIMIT 1`,
    )
    .get(row.room_id, row.conversation, row.ts);

/** What a message follows. A thread's first reply follows its root. */
export const messageBefore = (db: Database, row: CapturedRow): CapturedRow | undefined =>
  nearest(db, row, 'before') ??
  (row.conversation.startsWith(THREAD) ? capturedOf(db, row.conversation.slice(THREAD.length)) : undefined);

/** What may answer a message: the first reply of its thread, else the next one. */
export const messageAfter = (db: Database, row: CapturedRow): CapturedRow | undefined =>
  nearest(db, { ...row, conversation: THREAD + row.message_id }, 'after') ?? nearest(db, row, 'after');

/** The last that people said in a post's thread after it, the oldest first. */
export const repliesAfter = (db: Database, { message_id, room_id, conversation, ts }: CapturedRow): CapturedRow[] =>
  db
    .prepare<unknown[], CapturedRow>(
      `SELECT * FROM captured_messages WHERE room_id = ? AND conversation = ? AND ts > ? AND run_id IS NULL
       ORDER BY ts DESC LIMIT ${MAX_REPLIES}`,
    )
    .all(room_id, conversation.startsWith(THREAD) ? conversation : THREAD + message_id, ts)
    .reverse();

function indexMessage(db: Database, orgId: string, row: CapturedRow, text: string, neighbours: string[]): void {
  const near = neighbours.map((each) => each.slice(0, MAX_NEIGHBOUR)).join('\n');
  indexText(messageIndex(db, orgId), row.seq, { body: text, about: `${row.author_name} ${dayOf(row.ts)}`, near });
}

export function reindexMessage(db: Database, seq: number): void {
  const row = capturedAt(db, seq);
  const room = row && roomById(db, row.room_id);
  if (!room) return;
  const neighbours = [messageBefore(db, row), nearest(db, row, 'after')].flatMap((each) => each ?? []);
  const [text = '', ...near] = [row, ...neighbours].map((each) => textOf(db, each));
  indexMessage(db, room.org_id, row, text, near);
}

/** Adds a message, and indexes it and its two neighbours, who have a new one now. */
export function addCaptured(db: Database, orgId: string, columns: Omit<CapturedRow, 'seq'>): void {
  const added = insertRow<CapturedRow>(db, 'captured_messages', columns);
  const texts = new Map<number, string>();
  function read(row: CapturedRow | undefined): string {
    if (row && !texts.has(row.seq)) texts.set(row.seq, textOf(db, row));
    return row ? texts.get(row.seq)! : '';
  }
  function index(row: CapturedRow, ...neighbours: (CapturedRow | undefined)[]): void {
    indexMessage(db, orgId, row, read(row), neighbours.map(read));
  }
  const [before, after] = [messageBefore(db, added), nearest(db, added, 'after')];
  if (before?.conversation === added.conversation) index(before, messageBefore(db, before), added);
  if (after) index(after, added, nearest(db, after, 'after'));
  index(added, before, after);
}
