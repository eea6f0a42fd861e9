import { type RefObject, useEffect, useRef } from 'react';
import { useTabActive } from '../../lib/on-view';
import { isBusyElsewhere, useTakesInput } from '../../lib/takes-input';
import type { PloveInputHandle } from '../composer/plove-input';
import { useIsTile } from './tile';

/**
 * Whoever turns to an agent can write at once, unless they are busy in another field. In a tab that was opened behind the
 * others that waits until somebody turns to it. A tile never takes the keys.
 */
export function useReadyToWrite(composer: RefObject<PloveInputHandle | null>, agentId: string | undefined): void {
  const isTile = useIsTile();
  const takesInput = useTakesInput();
  const isActive = useTabActive();
  const readyFor = useRef<string>(undefined);
  useEffect(() => {
    if (isTile || !takesInput || !isActive || readyFor.current === agentId) return;
    readyFor.current = agentId;
    if (agentId && !isBusyElsewhere()) composer.current?.focus();
  }, [composer, agentId, isTile, takesInput, isActive]);
}
