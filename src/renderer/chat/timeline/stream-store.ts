/**
 * The text of messages that are being written, outside the rooms' message lists: a new piece of text redraws the one
 * bubble that shows it and nothing else. One store for the window, since ids are unique across rooms.
 */
import { useCallback, useSyncExternalStore } from 'react';
import type { ChatMessage, MessageStatus } from '../../../common/chat';

/** Never changed, only replaced. */
export interface StreamContent {
  content: string;
  status?: MessageStatus;
  thinking?: string;
}

type Subscriber = (entry: StreamContent | undefined) => void;

const entries = new Map<string, StreamContent>();
const subscribers = new Map<string, Set<Subscriber>>();
/** What changed since the last frame. */
const changed = new Set<string>();

/** Text comes faster than a screen can show it, so the bubbles hear of it once in a frame. */
function scheduleNotify(id: string): void {
  if (!subscribers.has(id)) return;
  if (changed.size === 0) requestAnimationFrame(notifySubscribers);
  changed.add(id);
}

function notifySubscribers(): void {
  const ids = [...changed];
  changed.clear();
  for (const id of ids) {
    for (const subscriber of [...(subscribers.get(id) ?? [])]) subscriber(entries.get(id));
  }
}

/**
 * Takes the whole text of a message or, with `append`, its next piece; `thinking` is always the whole thought so far.
 * What isn't given stays. The answer is the message's whole live text.
 */
export function applyChatDelta(
  id: string,
  content: string,
  status?: MessageStatus,
  append?: boolean,
  thinking?: string,
): StreamContent {
  const held = entries.get(id);
  const entry: StreamContent = {
    content: append && held ? held.content + content : content,
    status: status ?? held?.status,
    thinking: thinking ?? held?.thinking,
  };
  entries.set(id, entry);
  scheduleNotify(id);
  return entry;
}

/** The live text of a message that has streamed since its room was opened. It stays when the stream has ended. */
export const peekStreamContent = (id: string): StreamContent | undefined => entries.get(id);

export function subscribeStreamContent(id: string, subscriber: Subscriber): () => void {
  // An object of its own for each subscription, so that ending one never ends another.
  const own: Subscriber = (entry) => subscriber(entry);
  const ofMessage = subscribers.get(id) ?? new Set();
  subscribers.set(id, ofMessage.add(own));
  return () => {
    ofMessage.delete(own);
    if (ofMessage.size === 0 && subscribers.get(id) === ofMessage) subscribers.delete(id);
  };
}

/** Forgets these messages; their bubbles go back to what the messages themselves say. */
export function resetStreamContents(ids: Iterable<string>): void {
  for (const id of ids) {
    if (entries.delete(id)) scheduleNotify(id);
  }
}

/** What a bubble shows: the live text where there is one, else the message's own. */
export function useStreamContent(
  id: string,
  content: string,
  status: ChatMessage['status'],
  thinking: ChatMessage['thinking'],
): StreamContent {
  const subscribe = useCallback((changed: () => void) => subscribeStreamContent(id, changed), [id]);
  const entry = useSyncExternalStore(subscribe, () => entries.get(id));
  return {
    content: entry?.content ?? content,
    status: entry?.status ?? status,
    thinking: entry?.thinking ?? thinking,
  };
}
