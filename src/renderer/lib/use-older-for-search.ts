import { type RefObject, useEffect, useRef } from 'react';
import { useStore } from './store';
import { isSearching, markOnItsWay } from './undrawn-rows';

/**
 * Has a conversation load all that is older while a text is searched on its page: the sentence from last week counts
 * whether or not somebody has scrolled up to it.
 */
export function useOlderForSearch(
  view: RefObject<HTMLElement | null>,
  rows: readonly unknown[],
  isLoading = false,
  loadOlder?: () => void,
): void {
  const isSearched = useStore(isSearching, (is) => is);
  /** The rows at the last request. If it brings none, asking again would be in vain. */
  const askedWith = useRef<readonly unknown[]>(null);
  useEffect(() => {
    const conversation = view.current!;
    if (!isSearched) {
      askedWith.current = null;
      markOnItsWay(conversation, false);
      return;
    }
    const asks = !isLoading && loadOlder !== undefined && askedWith.current !== rows && conversation.checkVisibility();
    markOnItsWay(conversation, asks || (isLoading && askedWith.current !== null));
    if (!asks) return;
    askedWith.current = rows;
    loadOlder();
  }, [isSearched, isLoading, loadOlder, rows, view]);

  useEffect(() => {
    const conversation = view.current!;
    return () => markOnItsWay(conversation, false);
  }, [view]);
}
