import { useCallback, useEffect, useMemo } from 'react';
import type { ChatMessage } from '../../../common/chat';
import { useSearchParams } from '../../api/tab-nav';
import { useChangeSearch } from '../../navigation/use-change-search';
import { useReachedTs, useRoomContext } from './room-context';

/**
 * What "?message=" in the address names, with the words of it that are meant. It waits for the server's messages: the
 * older ones of the offline copy may go when those come.
 */
export interface LinkedMessage {
  id: string;
  words: string;
  /** Call it once the message is shown. */
  done: () => void;
}

export function useLinkedMessage(): LinkedMessage | null {
  const { variant, isLive } = useRoomContext();
  const search = useSearchParams();
  const changeSearch = useChangeSearch();
  const [id, words = ''] = [search.get('message'), search.get('words') ?? undefined];
  const done = useCallback(() => changeSearch({ message: null, words: null }), [changeSearch]);
  const isDue = isLive && variant !== 'tile';
  return useMemo(() => (id && isDue ? { id, words, done } : null), [id, words, done, isDue]);
}

/** Loads the pages up to the linked message, and turns to where it was written once the places are known. */
export function useWayToMessage(
  isReady: boolean,
  turnTo: (message: ChatMessage, threadId: string | undefined, done: () => void) => void,
): void {
  const linked = useLinkedMessage();
  const { messages, connected, hasMoreHistory, loadingOlderHistory, loadOlderHistory } = useRoomContext();
  const reachedTs = useReachedTs();
  const find = (wanted: string) => messages.find(({ id }) => id === wanted);
  const message = linked && find(linked.id);
  // A thread is shown under the post that it began with.
  const isMissing = linked !== null && !(message && find(message.space?.threadId ?? message.id));
  // biome-ignore lint/correctness/useExhaustiveDependencies: again after each page
  useEffect(() => {
    if (isMissing && hasMoreHistory && connected && !loadingOlderHistory) loadOlderHistory();
  }, [isMissing, hasMoreHistory, connected, loadingOlderHistory, reachedTs, loadOlderHistory]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: once for each link
  useEffect(() => {
    if (!message || !isReady) return;
    // Whoever quotes a post quotes what its thread said since, too.
    const isQuoted = linked.words && messages.some(({ space }) => space?.threadId === message.id);
    turnTo(message, isQuoted ? message.id : message.space?.threadId, linked.done);
  }, [message?.id, isReady]);
}
