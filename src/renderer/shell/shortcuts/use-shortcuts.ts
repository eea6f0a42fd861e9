import { useEffect, useEffectEvent, useState } from 'react';
import { desktop, IS_MAC } from '../../api/platform';
import { listen } from '../../lib/listen';
import { createActOnce } from './act-once';
import { matchShortcut } from './match-shortcut';

/** Runs the action of each shortcut, whether it is pressed in the page or chosen from a menu of the host. */
export function useShortcuts(run: (action: string) => void): void {
  const [actOnce] = useState(createActOnce);
  const onKeyDown = useEffectEvent((event: KeyboardEvent) => {
    // An editor that uses the keys itself (Ctrl+B in a text) has them first.
    if (event.defaultPrevented) return;
    const action = matchShortcut(event, IS_MAC);
    if (!action) return;
    event.preventDefault();
    // A key held down is one press: it must not open a window for each repeat.
    if (!event.repeat && actOnce(action, 'key')) run(action);
  });
  const onMenu = useEffectEvent((action: string) => {
    if (actOnce(action, 'menu')) run(action);
  });

  useEffect(() => {
    const stopKeys = listen(window, { keydown: (event) => onKeyDown(event) });
    const stopMenu = desktop.onShortcut((action) => onMenu(action));
    return () => {
      stopKeys();
      stopMenu();
    };
  }, []);
}
