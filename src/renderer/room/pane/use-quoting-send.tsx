import { type RefObject, useEffect, useEffectEvent, useState } from 'react';
import { type ArdixContext, onArdixContext, takeArdixContext } from '../../chat/ardix/ardix-context';
import { ArdixContextCard } from '../../chat/ardix/ardix-context-card';
import { useOnView } from '../../lib/on-view';
import type { PloveInputHandle } from '../composer/plove-input';
import type { Written } from '../context/handoff';
import { useIsTile } from './tile';

const quoted = ({ snippet }: ArdixContext) => snippet.replace(/^/gm, '> ');

/**
 * Sending with the text that "Ask Ardix" has handed over quoted in front; only the composer that `takesContext` gets such
 * a text. Give `preview` and `onSend` to that composer.
 */
export function useQuotingSend(
  composer: RefObject<PloveInputHandle | null>,
  takesContext: boolean,
  send: (written: Written, onGivenBack: () => void) => boolean,
) {
  const [context, setContext] = useState<ArdixContext | null>(null);
  const changeContext = (next: ArdixContext | null) => {
    setContext(next);
    composer.current?.focus();
  };
  const isOnView = useOnView();
  // From the Wall the tab moves on to the Ask screen, which has to find the text.
  const isTile = useIsTile();
  const take = useEffectEvent((next: ArdixContext) => {
    if (!isOnView || isTile || !takesContext) return;
    // Left in the storage, it would be pinned again by the next Ask screen.
    takeArdixContext();
    changeContext(next);
  });
  useEffect(() => onArdixContext((next) => take(next)), []);

  return {
    pin: changeContext,
    preview: context && <ArdixContextCard context={context} onRemove={() => changeContext(null)} />,
    onSend(written: Written): boolean {
      const quote = context ? `${quoted(context)}\n\n` : '';
      const meant = written.meant?.map((each) => ({ ...each, start: each.start + quote.length }));
      const restore = () => setContext((newer) => newer ?? context);
      if (!send({ ...written, text: quote + written.text, meant }, restore)) return false;
      setContext(null);
      return true;
    },
  };
}
