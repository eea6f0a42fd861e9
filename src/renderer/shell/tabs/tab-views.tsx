import {
  memo,
  type ReactNode,
  type RefObject,
  Suspense,
  useCallback,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
} from 'react';
import { splitHref, type TabNav, TabNavContext } from '../../api/tab-nav';
import { TabLoading } from '../../kit/brand/nuvra-loading';
import { LayerHost } from '../../kit/use-confirm';
import { cn } from '../../lib/cn';
import { focusHome } from '../../lib/keep-focus';
import { TabIdContext } from '../../lib/leaving';
import { TabActiveProvider } from '../../lib/on-view';
import { takesInput, useTakesInput } from '../../lib/takes-input';
import { ChoicesContext } from '../../lib/use-choice';
import { DocOverlayHost } from '../../widgets/docs/doc-overlay-host';
import { matchRoute } from '../routes';
import { TabErrorBoundary } from './tab-error-boundary';
import { type Tab, type TabsDispatch, tabHref } from './tabs';
import { useKeptPages } from './use-kept-pages';

interface TabActions {
  dispatch: TabsDispatch;
  openTab: TabNav['openTab'];
  openWindow: TabNav['openWindow'];
}

/** The navigation record of a tab: another one only when the tab's own history changes. */
function useTabNavFor(tab: Tab, { dispatch, openTab, openWindow }: TabActions): TabNav {
  const href = tabHref(tab);
  const { id, index, reloadKey } = tab;
  const { length } = tab.history;
  return useMemo(() => {
    const { pathname, search } = splitHref(href);
    return {
      tabId: id,
      reloadKey,
      href,
      pathname,
      search,
      params: matchRoute(pathname).params,
      canGoBack: index > 0,
      canGoForward: index < length - 1,
      navigate: (next, options) => dispatch({ type: 'navigate', id, href: next, replace: options?.replace }),
      back: () => dispatch({ type: 'back', id }),
      forward: () => dispatch({ type: 'forward', id }),
      reload: () => dispatch({ type: 'reload', id }),
      openTab,
      openWindow,
    };
  }, [id, reloadKey, href, index, length, dispatch, openTab, openWindow]);
}

interface ActiveTabProps extends TabActions {
  tab: Tab;
  children: (nav: TabNav) => ReactNode;
}

/** Lets the window's own frame (sidebar, palette) read and move the active tab. */
export function ActiveTabProvider({ tab, children, ...actions }: ActiveTabProps) {
  const nav = useTabNavFor(tab, actions);
  return <TabNavContext value={nav}>{children(nav)}</TabNavContext>;
}

const HIDDEN = '[aria-hidden="true"]';

/** Whether the keys go nowhere, to something that has just been hidden, or to what led here by a click in the frame. */
function focusIsLost(): boolean {
  const focused = document.activeElement;
  if (!focused || focused === document.body || focused.closest(HIDDEN)) return true;
  return !focused.closest('main') && !focused.matches(':focus-visible');
}

/** Gives a tab that comes into view the focus that it had when it was left, or takes it as a whole. */
function useKeptFocus(active: boolean, area: RefObject<HTMLElement | null>): (event: { target: EventTarget }) => void {
  const kept = useRef<HTMLElement | null>(null);
  const takesInput = useTakesInput();
  useLayoutEffect(() => {
    if (!active) return;
    focusHome.current = area;
    if (!takesInput || !focusIsLost()) return;
    const target = kept.current?.isConnected ? kept.current : area.current;
    // It gets the selection anyway. The browser would first look for a visible place near the one in the hidden tab, and
    // pass every element there.
    if (target?.isContentEditable) getSelection()?.removeAllRanges();
    target?.focus({ preventScroll: true });
  }, [active, area, takesInput]);
  return useCallback((event) => {
    if (event.target instanceof HTMLElement) kept.current = event.target;
  }, []);
}

/**
 * Hides a tab without touching the elements in it, as "display", "visibility" and "inert" would at each switch. It can't
 * be reached by mouse, keys or search either, but keeps its sizes and scroll positions. What it is put on has to be
 * contained all the time, or the browser counts through the whole window at each change.
 */
const SKIPPED = '[content-visibility:hidden]';

interface TabViewProps extends TabActions {
  tab: Tab;
  active: boolean;
}

/** One tab. It stays drawn while hidden and keeps its state, sockets and place; switching only changes what is seen. */
export const TabView = memo(function TabView({ tab, active, ...actions }: TabViewProps) {
  const nav = useTabNavFor(tab, actions);
  const area = useRef<HTMLDivElement>(null);
  const onFocus = useKeptFocus(active, area);
  const choices = useKeptPages(tab, area);
  const [layerHost] = useState(() => document.createElement('div'));
  const addLayerHost = useCallback((slot: HTMLElement | null) => slot?.append(layerHost), [layerHost]);

  return (
    <TabNavContext value={nav}>
      <TabActiveProvider active={active}>
        <TabIdContext value={tab.id}>
          <div aria-hidden={!active || undefined} onFocus={onFocus}>
            <LayerHost host={layerHost}>
              {/* Ahead of the screen: what opens with it finds its place in the page already. */}
              <div ref={addLayerHost} className={cn('contain-style', !active && SKIPPED)} />
              <div className={cn('absolute inset-0 contain-strict', !active && SKIPPED, !active && '-z-1')}>
                <ChoicesContext value={choices}>
                  <TabScreen nav={nav} reloadKey={tab.reloadKey} area={area} />
                </ChoicesContext>
              </div>
            </LayerHost>
          </div>
        </TabIdContext>
      </TabActiveProvider>
    </TabNavContext>
  );
});

interface TabScreenProps {
  nav: TabNav;
  reloadKey: number;
  area: RefObject<HTMLDivElement | null>;
}

const TabScreen = memo(function TabScreen({ nav, reloadKey, area }: TabScreenProps) {
  const { route, params } = useMemo(() => matchRoute(nav.pathname), [nav.pathname]);
  const { redirect, component: Screen } = route;
  useLayoutEffect(() => {
    if (redirect) nav.navigate(redirect + nav.search, { replace: true });
  }, [redirect, nav]);

  // Another query alone keeps the screen; another page, another id or a reload starts over.
  const key = `${route.pattern}|${JSON.stringify(params)}|${reloadKey}`;
  // A new page that asks for no focus takes it as a whole, so that the keys scroll what the person sees.
  // biome-ignore lint/correctness/useExhaustiveDependencies: once for each page
  useLayoutEffect(() => {
    // Before that the focus would fail, and still cost a layout.
    if (!takesInput.get() || !focusIsLost() || area.current?.closest(HIDDEN)) return;
    area.current?.focus({ preventScroll: true });
  }, [key, area]);

  if (!Screen) return null;
  return (
    // Without a name of its own, a screen reader would read out all of the page whenever it takes the focus.
    <section
      key={key}
      ref={area}
      data-whole
      tabIndex={-1}
      aria-label={route.label}
      className="@container size-full overflow-y-auto outline-none"
    >
      <TabErrorBoundary>
        <Suspense fallback={<TabLoading />}>
          <DocOverlayHost>
            <Screen />
          </DocOverlayHost>
        </Suspense>
      </TabErrorBoundary>
    </section>
  );
});
