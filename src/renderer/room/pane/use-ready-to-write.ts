import { type RefObject, useEffect } from 'react';
import type { PloveInputHandle } from '../composer/plove-input';

/** Whoever turns to an agent can write at once, unless they are busy in another field. */
export function useReadyToWrite(composer: RefObject<PloveInputHandle | null>, agentId: string | undefined): void {
  useEffect(() => {
    const field = document.activeElement?.closest('input, textarea, select, [contenteditable], [role=dialog]');
    if (agentId && !field) composer.current?.focus();
  }, [composer, agentId]);
}
