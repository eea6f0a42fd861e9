import { useLayoutEffect } from 'react';
import { dmHref } from '../../common/room-link';
import { useOnView } from '../lib/on-view';
import { createStore, useStore } from '../lib/store';

const shown = createStore<string | null>(null);

/** The address of the direct messages that stand in this window; its page's own is that of a session. */
export const useShownDm = (): string | null => useStore(shown, (href) => href);

/** For whoever shows a person's direct messages. */
export function useShowsDm(orgId: string, peerId: string): void {
  const isOnView = useOnView();
  useLayoutEffect(() => {
    if (!isOnView) return;
    shown.set(dmHref(orgId, peerId));
    return () => shown.set(null);
  }, [isOnView, orgId, peerId]);
}
