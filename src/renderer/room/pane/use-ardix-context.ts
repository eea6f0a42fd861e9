import { type RefObject, useEffect, useEffectEvent } from 'react';
import { type ArdixContext, onArdixContext, takeArdixContext } from '../../chat/ardix/ardix-context';
import { useOnView } from '../../lib/on-view';
import type { PloveInputHandle } from '../composer/plove-input';
import { useIsTile } from './tile';

/** Has the composer ask about what "Ask Ardix" hands over, if it is the one that `takesContext`. */
export function useArdixContext(composer: RefObject<PloveInputHandle | null>, takesContext: boolean): void {
  const isOnView = useOnView();
  // From the Wall the tab moves on to the Ask screen, which has to find the text.
  const isTile = useIsTile();
  const take = useEffectEvent((context: ArdixContext) => {
    if (!isOnView || isTile || !takesContext || !composer.current?.askAbout(context)) return false;
    // Left in the storage, it would be pinned again by the next Ask screen.
    takeArdixContext();
    return true;
  });
  useEffect(() => onArdixContext((context) => take(context)), []);
}
