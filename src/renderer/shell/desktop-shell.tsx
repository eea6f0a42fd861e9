import { useCallback, useEffect, useMemo, useRef, useState } from 'react';
import type { WorkerStatus } from '../../common/desktop';
import { desktop } from '../api/platform';
import { splitHref } from '../api/tab-nav';
import { enterWorkspacesOf, readSelectedWorkspace } from '../api/workspace-scope';
import { dynamic } from '../kit/dynamic';
import { showToast } from '../kit/toast';
import { LayerHost } from '../kit/use-confirm';
import { writeStored } from '../lib/page-storage';
import { composeHref } from '../navigation/compose-href';
import { type ShellActions, ShellActionsContext } from '../navigation/shell-actions';
import { useAuth } from '../state/auth';
import { scopeHandlerFor } from '../state/scope-handlers';
import { useShownDm } from '../state/shown-dm';
import { useTheme } from '../state/theme';
import { useWorkerStatus } from '../state/worker-status';
import { FindBar } from './find-bar';
import { PageCorners } from './page-corners';
import { CommandPalette } from './palette/command-palette';
import { loadRoomScreen } from './routes';
import { ShortcutsDialog } from './shortcuts/shortcuts-dialog';
import { useShortcuts } from './shortcuts/use-shortcuts';
import { pageHref } from './sidebar/nav-items';
import { Sidebar } from './sidebar/sidebar';
import { readSidebar, SIDEBAR_KEY } from './sidebar/sidebar-state';
import { ActiveTabProvider, TabView } from './tabs/tab-views';
import { activeTab, formerTabs, HOME_HREF, type TabsOptions, tabHref, useTabs } from './tabs/tabs';
import { useLeaveQuestion } from './tabs/use-leave-question';

/** Copies rooms for times without the server. Nobody waits for it, and a window can do without. */
const OfflineLibrarySync = dynamic(
  () =>
    import('../api/offline-library-sync').then(
      (module) => module.OfflineLibrarySync,
      () => () => null,
    ),
  { loading: () => null },
);

/** What the window starts on asks for its files first. Later, a first click on a session would wait. */
const FIRST_SCREEN_MS = 80;

const { initialPath, initialTabs, isPrimary } = desktop.launch;

/** Who was there first. What the window was opened for is theirs, and not for whoever signs in after them. */
let firstUserId: string | undefined;

function tabsOptions(userId?: string, pendingPath: string | null = null): TabsOptions {
  firstUserId ??= userId;
  const isOpenedForThem = !pendingPath && userId === firstUserId;
  const opened = isOpenedForThem
    ? { initialPath, initialTabs: formerTabs() ?? initialTabs }
    : { initialPath: pendingPath, initialTabs: null };
  return { ...opened, persist: isPrimary, userId };
}

const openWindow = (href?: string) => void desktop.openWindow(href);

/** The link of the active tab's screen, if it has one, else the composer of the selected workspace. */
function newSessionHref(tabId: string): string {
  return scopeHandlerFor(tabId)?.createHref || composeHref(readSelectedWorkspace());
}

interface Props {
  initialWorker: WorkerStatus;
  /** The page to start on, in place of the one that the window was opened for. */
  pendingPath?: string | null;
}

/** The frame of a signed-in window: the sidebar, and the page with one view for each tab. */
export function DesktopShell(props: Props) {
  const { user } = useAuth();
  // Another person at this computer starts afresh, on a page of their own.
  return (
    <LayerHost key={user?.id}>
      <PersonShell userId={user?.id} {...props} />
    </LayerHost>
  );
}

function PersonShell({ userId, initialWorker, pendingPath }: Props & { userId?: string }) {
  useState(() => userId && enterWorkspacesOf(userId));
  const { resolvedTheme } = useTheme();
  const worker = useWorkerStatus(initialWorker);
  const [options] = useState(() => tabsOptions(userId, pendingPath));
  const [state, move, current] = useTabs(options, desktop.reportTabs);
  const dispatch = useLeaveQuestion(move, current);
  const [sidebar, setSidebar] = useState(readSidebar);
  const [paletteOpen, setPaletteOpen] = useState(false);
  const [findOpen, setFindOpen] = useState(false);
  const [shortcutsOpen, setShortcutsOpen] = useState(false);
  const findField = useRef<HTMLInputElement>(null);

  const actions = useMemo<ShellActions>(
    () => ({
      openPage: (href, { mode = 'focus-or-new', background } = {}) => {
        const tab = activeTab(current());
        if (mode === 'new') openWindow(href);
        else if (tab) dispatch({ type: 'navigate', id: tab.id, href });
        else dispatch({ type: 'open', href, background });
      },
      openWindow,
      toggleSidebar: () => setSidebar((sidebar) => ({ ...sidebar, collapsed: !sidebar.collapsed })),
      openCommandPalette: () => setPaletteOpen(true),
    }),
    [current, dispatch],
  );
  const openTab = useCallback(
    (href: string, options?: { background?: boolean }) => {
      dispatch({ type: 'open', href, background: options?.background });
      // Tabs have no strip: without a word the click would seem to do nothing.
      if (options?.background) showToast('Opened in a tab behind this one. Ctrl+Tab turns to it.');
    },
    [dispatch],
  );

  /** The window's only tab stays: it would take its window with it. */
  const moveTabToWindow = () => {
    const tab = activeTab(current());
    if (!tab) return;
    desktop.openWindow(tabHref(tab)).then(
      () => current().tabs.length > 1 && dispatch({ type: 'close', id: tab.id }),
      (error) => console.error('[shell] no window for the tab', error),
    );
  };

  useShortcuts((action) => {
    const id = activeTab(current())?.id ?? '';
    const digit = Number(/^select-tab-([1-9])$/.exec(action)?.[1]);
    if (digit) return dispatch({ type: 'activate-index', index: digit === 9 ? -1 : digit - 1 });
    switch (action) {
      case 'close-tab':
        return findOpen ? setFindOpen(false) : dispatch({ type: 'close', id });
      case 'reopen-tab':
        return dispatch({ type: 'reopen' });
      case 'next-tab':
        return dispatch({ type: 'cycle', delta: 1 });
      case 'prev-tab':
        return dispatch({ type: 'cycle', delta: -1 });
      case 'go-back':
        return dispatch({ type: 'back', id });
      case 'go-forward':
        return dispatch({ type: 'forward', id });
      case 'reload-tab':
        return dispatch({ type: 'reload', id });
      case 'new-session':
        return actions.openPage(newSessionHref(id), { mode: 'current' });
      case 'new-tab':
        return openWindow(HOME_HREF);
      case 'new-window':
        return openWindow();
      case 'command-palette':
        return setPaletteOpen((open) => !open);
      case 'toggle-sidebar':
        return actions.toggleSidebar();
      case 'open-settings':
        return actions.openPage('/preferences');
      case 'find':
        findField.current?.focus();
        findField.current?.select();
        return setFindOpen(true);
      case 'show-shortcuts':
        return setShortcutsOpen((open) => !open);
      case 'move-tab-to-window':
        return moveTabToWindow();
    }
  });

  useEffect(() => {
    const timer = setTimeout(() => requestIdleCallback(() => void loadRoomScreen().catch(() => {})), FIRST_SCREEN_MS);
    return () => clearTimeout(timer);
  }, []);
  useEffect(() => desktop.onNavigate((href) => actions.openPage(href)), [actions]);
  useEffect(() => void desktop.setTheme(resolvedTheme === 'dark'), [resolvedTheme]);
  useEffect(() => {
    writeStored(SIDEBAR_KEY, JSON.stringify(sidebar));
  }, [sidebar]);

  const tab = activeTab(state);
  const pathname = tab ? splitHref(tabHref(tab)).pathname : null;
  const shownDm = useShownDm();
  useEffect(() => void desktop.reportActivePath(pathname, shownDm), [pathname, shownDm]);
  useEffect(() => {
    if (!tab) desktop.closeWindow();
  }, [tab]);
  // The marks of a search belong to the page that was searched.
  const page = `${tab?.id} ${pathname}`;
  const [searched, setSearched] = useState(page);
  if (searched !== page) {
    setSearched(page);
    setFindOpen(false);
  }

  if (!tab) return null;
  const tabActions = { dispatch, openTab, openWindow };
  return (
    <ShellActionsContext value={actions}>
      <ActiveTabProvider tab={tab} {...tabActions}>
        {(nav) => (
          <div className="flex h-dvh gap-2 p-2">
            <Sidebar
              width={sidebar.width}
              collapsed={sidebar.collapsed}
              onResize={(width) => setSidebar((sidebar) => ({ ...sidebar, width }))}
              onToggle={actions.toggleSidebar}
              activeTabId={tab.id}
              activePathname={nav.pathname}
              worker={worker}
            />
            <main className="relative min-w-0 flex-1 overflow-clip border border-line bg-page [overflow-clip-margin:1px]">
              <FindBar open={findOpen} onClose={() => setFindOpen(false)} field={findField} />
              {state.tabs.map((each) => (
                <TabView key={each.id} tab={each} active={each === tab} {...tabActions} />
              ))}
              <PageCorners />
            </main>
            <OfflineLibrarySync />
            <ShortcutsDialog open={shortcutsOpen} onClose={() => setShortcutsOpen(false)} />
            <CommandPalette
              open={paletteOpen}
              onClose={() => setPaletteOpen(false)}
              openPage={(href, newWindow) =>
                actions.openPage(pageHref(href, nav.pathname), { mode: newWindow ? 'new' : 'focus-or-new' })
              }
              newSessionHref={newSessionHref(tab.id)}
            />
          </div>
        )}
      </ActiveTabProvider>
    </ShellActionsContext>
  );
}
