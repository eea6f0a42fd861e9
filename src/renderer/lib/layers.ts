import { createContext, useCallback, useContext, useEffect, useLayoutEffect, useMemo, useRef } from 'react';
import { focusedAtWork, focusHome, focusLater } from './keep-focus';
import { useTabActive } from './on-view';
import { createStore, useStore } from './store';

/**
 * Everything that Escape closes is a layer of this one stack: dialogs, menus, panels, an inline edit. Escape reaches
 * the innermost layer of the active tab (or of the window's own frame) and nothing else, so no layer listens itself.
 */
interface Layer {
  order: number;
  onTop: () => boolean;
  dismiss: () => void;
}

const layers = new Set<Layer>();
let opened = 0;

function innermost(): Layer | undefined {
  let found: Layer | undefined;
  for (const layer of layers) {
    if (layer.onTop() && (!found || layer.order > found.order)) found = layer;
  }
  return found;
}

/** Programs in a terminal need the key themselves; an input method uses it to drop its own suggestions. */
function keepsEscape(event: KeyboardEvent): boolean {
  return event.isComposing || (event.target instanceof Element && event.target.closest('.xterm') !== null);
}

function onKeyDown(event: KeyboardEvent): void {
  if (event.key !== 'Escape' || keepsEscape(event)) return;
  const layer = innermost();
  if (!layer) return;
  event.preventDefault();
  event.stopImmediatePropagation();
  if (!event.repeat) layer.dismiss();
}

// Ahead of everyone: library menus and dialogs listen on the document, even those of a hidden tab.
window.addEventListener('keydown', onKeyDown, true);

/** Where the focus is about to return to, for a layer that opens right after another one has closed. */
let returning: Element | null = null;

/** Where the focus is, or is about to be once the layer that closes has let go of it. */
function whereFocusIs(): Element | null {
  const focused = document.activeElement;
  const isNowhere = !focused || focused === document.body || focused.closest('[inert]');
  return (isNowhere && (returning ?? focusedAtWork())) || focused;
}

function returnFocus(to: Element | null): void {
  returning = null;
  if (document.activeElement && document.activeElement !== document.body) return;
  if (to instanceof HTMLElement && to.isConnected) to.focus({ preventScroll: true });
  if (document.activeElement && document.activeElement !== document.body) return;
  // It is gone, or takes no focus yet: what the dialog or menu decided is being done to it.
  if (to instanceof HTMLElement && focusLater(to)) return;
  focusHome.current?.current?.focus({ preventScroll: true });
}

export interface LayerOptions {
  /** Asked before the layer goes; a dialog with unsaved text asks the person here. False keeps it open. */
  guard?: () => boolean | Promise<boolean>;
}

/**
 * Puts a layer on the stack while `open`. The answer dismisses it as Escape does, past the guard: give it to the
 * close button and the backdrop. When the layer goes, the focus returns to where it came from.
 */
export function useLayer(open: boolean, close: () => void, { guard }: LayerOptions = {}): () => void {
  const active = useTabActive();
  const latest = useRef({ close, guard, active });
  useLayoutEffect(() => {
    latest.current = { close, guard, active };
  });

  const asking = useRef(false);
  const dismiss = useCallback(() => {
    if (asking.current) return;
    const may = latest.current.guard?.() ?? true;
    if (typeof may === 'boolean') {
      if (may) latest.current.close();
      return;
    }
    asking.current = true;
    may
      .then((yes) => yes && latest.current.close())
      .finally(() => {
        asking.current = false;
      });
  }, []);

  // Taken while drawing, not in an effect: an outer layer is drawn before the inner one that opens with it, and the
  // focus is still where it was before the layer took it.
  const opening = useMemo(() => (open ? { order: ++opened, focused: whereFocusIs() } : null), [open]);

  useEffect(() => {
    if (!opening) return;
    const layer: Layer = { order: opening.order, onTop: () => latest.current.active, dismiss };
    layers.add(layer);
    return () => {
      layers.delete(layer);
      returning = opening.focused;
      queueMicrotask(() => returnFocus(opening.focused));
    };
  }, [opening, dismiss]);

  return dismiss;
}

/** Where dialogs and menus of a tab are drawn, so that they hide with it; nothing in the window's own frame. */
export const LayerHostContext = createContext<HTMLElement | null>(null);

const fullscreenElement = createStore<HTMLElement | null>(null);
document.addEventListener('fullscreenchange', () =>
  fullscreenElement.set(document.fullscreenElement as HTMLElement | null),
);

/** The element to portal into: the enclosing tab's, else the one that fills the screen, else the page's body. */
export function useLayerHost(): HTMLElement {
  const tabHost = useContext(LayerHostContext);
  return useStore(fullscreenElement, (filling) => tabHost ?? filling ?? document.body);
}
