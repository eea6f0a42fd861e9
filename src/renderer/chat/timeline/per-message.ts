import type { ChatMessage } from '../../../common/chat';

/**
 * Reads something out of a message once. A finished message never changes in place: a newer state of it is another
 * object.
 */
export function perMessage<T>(read: (message: ChatMessage) => T): (message: ChatMessage) => T {
  const known = new WeakMap<ChatMessage, { value: T }>();
  return (message) => {
    if (message.status === 'streaming') return read(message);
    let entry = known.get(message);
    if (!entry) {
      entry = { value: read(message) };
      known.set(message, entry);
    }
    return entry.value;
  };
}
