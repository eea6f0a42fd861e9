/** The index of messages. Each stands in it with its author, its date and the messages beside it. */
import type { ChatMessage } from '../../../common/chat';
import { withoutEscapes } from '../../../common/markdown-escapes';
import type { Database } from '../../core/database';
import { maskSecrets } from '../../masking/mask-secrets';
import { messageRow } from '../../runs/messages';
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
  return maskSecrets(role === 'user' && space?.origin === 'space' ? withoutEscapes(read) : read).slice(0, MAX_TEXT);
}

export function textOf(db: Database, { message_id }: CapturedRow): string {
  const row = messageRow(db, message_id);
  return row ? plainText(JSON.parse(row.body)) : '';
}

export const capturedAt = (db: Database, seq: number) =>
  db.prepare<[number], CapturedRow>('SELECT * FROM captured_messages WHERE seq = ?').get(seq)!;

export const capturedOf = (db: Database, messageId: string) =>
  db.prepare<[string], CapturedRow>('SELECT * FROM captured_messages WHERE message_id = ?').get(messageId);

/** The captured messages on one side of it in its conversation, the nearest first. */
export const besides = (db: Database, row: CapturedRow, side: 'before' | 'after', limit = 1): CapturedRow[] =>
  db
    .prepare<unknown[], CapturedRow>(
      `SELECT * FROM captured_messages WHERE room_id = ? AND conversation = ?
       AND ${side === 'before' ? 'ts < ? ORDER BY ts DESC' : 'ts > ? ORDER BY ts'} LIMIT ?`,
    )
    .all(row.room_id, row.conversation, row.ts, limit);

/** Adds a message, and indexes it and its two neighbours, who have a new one now. */
export function addCaptured(db: Database, orgId: string, columns: Omit<CapturedRow, 'seq'>): void {
  const added = db
    .prepare<unknown[], CapturedRow>(
      `INSERT INTO captured_messages (message_id, room_id, conversation, ts, author_name, person_id, run_id, only_asks)
       VALUES (@message_id, @room_id, @conversation, @ts, @author_name, @person_id, @run_id, @only_asks) RETURNING *`,
    )
    .get(columns)!;
  const before = besides(db, added, 'before', 2).reverse();
  const rows = [...before, added, ...besides(db, added, 'after', 2)];
  const texts = rows.map((row) => textOf(db, row));
  for (const [at, { seq, author_name, ts }] of rows.entries()) {
    if (Math.abs(at - before.length) > 1) continue;
    const near = [texts[at - 1], texts[at + 1]].map((text = '') => text.slice(0, MAX_NEIGHBOUR)).join('\n');
    indexText(messageIndex(db, orgId), seq, { body: texts[at]!, about: `${author_name} ${dayOf(ts)}`, near });
  }
}
