/**
 * How a room's list of messages takes in what arrives. The lists are in order of time and hold each id once; a message
 * that stays as it was stays the same object, so that its row isn't drawn again.
 */
import { type ChatMessage, mergeChatMessage } from '../../../common/chat';
import { isEqual } from '../../lib/keep-unchanged';

/** The records of a list from outside that can be put in order and drawn. */
export function messagesOf(list: unknown): ChatMessage[] {
  if (!Array.isArray(list)) return [];
  return list.filter(
    (message: Partial<ChatMessage> | null) =>
      typeof message?.id === 'string' && Number.isFinite(message.ts) && typeof message.content === 'string',
  );
}

/** Where a message stands among others. */
export type MessagePosition = Pick<ChatMessage, 'ts' | 'id'>;

/** By time, then by the characters of the id: the order that the offline cache keeps too. */
export function compareMessages(a: MessagePosition, b: MessagePosition): number {
  return a.ts - b.ts || (a.id === b.id ? 0 : a.id < b.id ? -1 : 1);
}

export const oldestOf = (messages: readonly ChatMessage[]): ChatMessage | undefined =>
  messages.reduce<ChatMessage | undefined>(
    (oldest, message) => (oldest && compareMessages(oldest, message) <= 0 ? oldest : message),
    undefined,
  );

/** The held copy brought up to date; the held copy itself when the update says nothing new. */
export function updateMessage(held: ChatMessage | undefined, update: ChatMessage): ChatMessage {
  const merged = mergeChatMessage(held, update);
  return held && isEqual(held, merged) ? held : merged;
}

const byId = (messages: readonly ChatMessage[]) => new Map(messages.map((message) => [message.id, message]));

/** Takes in a window of the server's transcript; everything else that is held stays. */
export function mergeServerWindow(current: ChatMessage[], server: readonly ChatMessage[]): ChatMessage[] {
  if (server.length === 0) return current;
  const merged = byId(current);
  for (const message of server) merged.set(message.id, updateMessage(merged.get(message.id), message));
  return [...merged.values()].sort(compareMessages);
}

/** Takes in the whole transcript: what it lacks is gone, but for messages that came after it was written. */
export function replaceWithCompleteHistory(current: ChatMessage[], server: readonly ChatMessage[]): ChatMessage[] {
  if (server.length === 0) return [];
  const held = byId(current);
  const listed = new Set(server.map(({ id }) => id));
  const newest = server.reduce((ts, message) => Math.max(ts, message.ts), Number.NEGATIVE_INFINITY);
  return [
    ...server.map((message) => updateMessage(held.get(message.id), message)),
    ...current.filter(({ id, ts }) => ts > newest && !listed.has(id)),
  ].sort(compareMessages);
}

/** Where a message stands, or -1. Its time never changes, so with that only those since then are looked through. */
export function indexOfMessage(messages: readonly ChatMessage[], { id, ts = 0 }: Partial<MessagePosition>): number {
  const index = messages.findLastIndex((message) => message.id === id || message.ts < ts);
  return messages[index]?.id === id ? index : -1;
}

/** How many came after that time. */
export function countSince(messages: readonly ChatMessage[], ts: number): number {
  let [first, end] = [0, messages.length];
  while (first < end) {
    const middle = (first + end) >> 1;
    if (messages[middle]!.ts > ts) end = middle;
    else first = middle + 1;
  }
  return messages.length - first;
}

/** Takes in one new or changed message. A new one stands behind all of its own time. */
export function placeMessage(current: ChatMessage[], message: ChatMessage): ChatMessage[] {
  const index = indexOfMessage(current, message);
  if (index >= 0) {
    const updated = updateMessage(current[index], message);
    return updated === current[index] ? current : current.with(index, updated);
  }
  return current.toSpliced(current.findLastIndex(({ ts }) => ts <= message.ts) + 1, 0, message);
}

/** Puts the server's own records in the place of ours. */
export function replaceMessages(current: ChatMessage[], server: readonly ChatMessage[]): ChatMessage[] {
  const records = byId(server);
  const replaced = current.map((message) => {
    const record = records.get(message.id);
    records.delete(message.id);
    return record && !isEqual(message, record) ? record : message;
  });
  return [...replaced, ...records.values()].sort((a, b) => a.ts - b.ts);
}
