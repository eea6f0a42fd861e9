import { type RefObject, useCallback, useContext, useEffect, useLayoutEffect, useSyncExternalStore } from 'react';
import { LayerHostContext } from '../../lib/layers';
import { useTabActive } from '../../lib/on-view';

/** Older WebKit browsers know the same calls by names of their own. */
type PrefixedDocument = Document & { webkitFullscreenElement?: Element | null; webkitExitFullscreen?: () => unknown };
type PrefixedElement = Element & { webkitRequestFullscreen?: () => unknown };

const getFullscreenElement = (): Element | null =>
  document.fullscreenElement ?? (document as PrefixedDocument).webkitFullscreenElement ?? null;

function isFullscreenSupported(): boolean {
  const root: PrefixedElement = document.documentElement;
  return Boolean(root.requestFullscreen ?? root.webkitRequestFullscreen);
}

async function requestElementFullscreen(element: PrefixedElement): Promise<void> {
  if (element.requestFullscreen) await element.requestFullscreen();
  else await element.webkitRequestFullscreen?.();
}

async function exitElementFullscreen(): Promise<void> {
  const page: PrefixedDocument = document;
  if (page.exitFullscreen && page.fullscreenElement) await page.exitFullscreen();
  else if (page.webkitFullscreenElement) await page.webkitExitFullscreen?.();
}

const fullscreenChangeEvents = () => ['fullscreenchange', 'webkitfullscreenchange'] as const;

function subscribe(changed: () => void): () => void {
  for (const event of fullscreenChangeEvents()) document.addEventListener(event, changed);
  return () => {
    for (const event of fullscreenChangeEvents()) document.removeEventListener(event, changed);
  };
}

/** Only what lies inside the element that fills the screen shows, so the tab's menus and dialogs move there meanwhile. */
function useLayersInside(target: RefObject<Element | null>, active: boolean): void {
  const host = useContext(LayerHostContext);
  useLayoutEffect(() => {
    const home = host?.parentElement;
    if (!active || !host || !home) return;
    target.current?.append(host);
    return () => home.append(host);
  }, [active, host, target]);
}

/** Lets one element of the page fill the screen, for as long as its tab is the active one. */
export function useFullscreen(target: RefObject<Element | null>) {
  const active = useSyncExternalStore(
    subscribe,
    () => target.current !== null && getFullscreenElement() === target.current,
  );
  useLayersInside(target, active);
  const isTabActive = useTabActive();
  useEffect(() => {
    if (active && !isTabActive) exitElementFullscreen().catch(() => {});
  }, [active, isTabActive]);
  const supported = isFullscreenSupported();
  const toggle = useCallback(async () => {
    const element = target.current;
    if (!element || !isFullscreenSupported()) return;
    try {
      await (getFullscreenElement() === element ? exitElementFullscreen() : requestElementFullscreen(element));
    } catch (error) {
      console.error('Fullscreen toggle failed', error);
    }
  }, [target]);
  return { active, supported, toggle };
}
