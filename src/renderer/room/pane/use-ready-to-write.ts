import { type RefObject, useEffect } from 'react';
import type { PloveInputHandle } from '../composer/plove-input';
import { useIsTile } from './tile';

/** Whoever turns to an agent can write at once, unless they are busy in another field. A tile never takes the keys. */
export function useReadyToWrite(composer: RefObject<PloveInputHandle | null>, agentId: string | undefined): void {
  const isTile = useIsTile();
  useEffect(() => {
    const field = document.activeElement?.closest('input, textarea, select, [contenteditable], [role=dialog]');
    if (agentId && !field && !isTile) composer.current?.focus();
  }, [composer, agentId, isTile]);
}
