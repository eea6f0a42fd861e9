import { type ChatMessage, mergeChatMessage } from '../../common/chat';
import { MAX_OFFLINE_MESSAGES } from '../../common/desktop';
import { parseJson } from '../../common/json-record';
import type { Connection } from './database';

const MAX_MESSAGE_JSON = 1_500_000;
const MAX_GIVEN = 5000;
const TRUNCATED = '\n… [truncated in the offline copy]';

/** A message in the form in which it is stored. */
export interface PackedMessage {
  message: ChatMessage;
  json: string;
}

const cut = (text: string | undefined, length: number) =>
  typeof text === 'string' && text.length > length ? text.slice(0, length) + TRUNCATED : text;

/** The message as it is stored, shrunk when it is very long; null when it can't be kept at all. */
export function packMessage(message: ChatMessage | null | undefined): PackedMessage | null {
  if (!message || typeof message.id !== 'string' || message.id === '' || message.id.length > 128) return null;
  if (!Number.isFinite(message.ts)) return null;
  const whole = { message, json: JSON.stringify(message) };
  if (whole.json.length <= MAX_MESSAGE_JSON) return whole;
  const shrunk = {
    ...message,
    diffPatch: cut(message.diffPatch, 200_000),
    content: cut(message.content, 400_000),
    thinking: cut(message.thinking, 80_000),
  } as ChatMessage;
  const json = JSON.stringify(shrunk);
  if (json.length <= MAX_MESSAGE_JSON) return { message: shrunk, json };
  const least: ChatMessage = {
    ...shrunk,
    diffPatch: undefined,
    content: (shrunk.content ?? '').slice(0, 80_000),
    thinking: cut(shrunk.thinking, 20_000),
  };
  return { message: least, json: JSON.stringify(least) };
}

/** The messages of a page's list that can be stored. */
export function asMessages(list: unknown): PackedMessage[] {
  if (!Array.isArray(list)) return [];
  return list
    .slice(0, MAX_GIVEN)
    .map(packMessage)
    .filter((packed) => packed !== null);
}

/** Stores messages over the copies that are there; answers how many rows were written. */
export function insertMessages(db: Connection, userId: string, roomId: string, messages: PackedMessage[]): number {
  const read = db
    .prepare<string[], string>('SELECT json FROM messages WHERE user_id = ? AND room_id = ? AND message_id = ?')
    .pluck();
  const write = db.prepare(
    `INSERT INTO messages (user_id, room_id, message_id, ts, json) VALUES (?, ?, ?, ?, ?)
     ON CONFLICT (user_id, room_id, message_id) DO UPDATE SET ts = excluded.ts, json = excluded.json`,
  );
  let written = 0;
  for (const { message, json } of messages) {
    const held = read.get(userId, roomId, message.id);
    if (held === json) continue;
    const heldMessage = parseJson<ChatMessage>(held);
    const merged = heldMessage ? packMessage(mergeChatMessage(heldMessage, message))?.json : json;
    // The same message may come with its fields in another order, or without some that are held.
    if (merged === undefined || merged === held) continue;
    write.run(userId, roomId, message.id, message.ts, merged);
    written += 1;
  }
  return written;
}

/** Cuts the room to its newest messages; true when some had to go. */
export function trimMessages(db: Connection, userId: string, roomId: string): boolean {
  const { changes } = db
    .prepare(
      `DELETE FROM messages WHERE user_id = @userId AND room_id = @roomId AND message_id IN (
         SELECT message_id FROM messages WHERE user_id = @userId AND room_id = @roomId
         ORDER BY ts DESC, message_id DESC LIMIT -1 OFFSET ${MAX_OFFLINE_MESSAGES})`,
    )
    .run({ userId, roomId });
  return changes > 0;
}
