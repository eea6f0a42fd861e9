import { type RefObject, useEffect } from 'react';
import { useTakesInput } from '../../lib/takes-input';
import type { PloveInputHandle } from '../composer/plove-input';
import { useIsTile } from './tile';

/** Whoever turns to an agent can write at once, unless they are busy in another field. A tile never takes the keys. */
export function useReadyToWrite(composer: RefObject<PloveInputHandle | null>, agentId: string | undefined): void {
  const isTile = useIsTile();
  const takesInput = useTakesInput();
  useEffect(() => {
    const field = document.activeElement?.closest('input, textarea, select, [contenteditable], [role=dialog]');
    if (agentId && !field && !isTile && takesInput) composer.current?.focus();
  }, [composer, agentId, isTile, takesInput]);
}
