import { APP_NAME } from '../common/app-name';
import { isAppPath } from '../common/app-path';
import type { LaunchConfig, PersistedTabs } from '../common/desktop';
import { isOnDisplay } from '../platform/on-display';
import type { DesktopShell, Rect, ShellWindow, WindowOptions } from '../platform/shell';
import { type Addresses, type HostConfig, hasUpdates, URL_SCHEME } from './host-config';
import type { UserFiles } from './user-files';

const BOUNDS_FILE = 'window.json';
const SESSION_FILE = 'windows.json';
const PRIMARY_SIZE = { width: 1360, height: 880 };
const SECONDARY_SIZE = { width: 1180, height: 820 };
export const MIN_SIZE = { width: 860, height: 560 };

export const THEME_COLORS = { light: '#f3f3f4', dark: '#111111' };

interface SavedBounds {
  bounds: WindowOptions['bounds'];
  maximized: boolean;
}

const isSize = (value: unknown): value is number => typeof value === 'number' && Number.isFinite(value) && value > 0;

/** Where the next primary window opens. A place that lies on no display any more is left to the system. */
export function savedBounds(saved: unknown, workAreas: Rect[]): SavedBounds {
  const { x, y, width, height, maximized } = (saved ?? {}) as Partial<Rect & { maximized: boolean }>;
  if (!isSize(width) || !isSize(height)) return { bounds: PRIMARY_SIZE, maximized: false };
  const visible = Number.isFinite(x) && Number.isFinite(y) && isOnDisplay(x!, y!, workAreas);
  return { bounds: visible ? { x, y, width, height } : { width, height }, maximized: maximized === true };
}

/** The tab sets of a stored list that a window can be opened with. */
function restorableTabs(saved: unknown): PersistedTabs[] {
  if (!Array.isArray(saved)) return [];
  return saved.flatMap((entry: Partial<PersistedTabs> | null) => {
    const hrefs = entry?.hrefs;
    if (!Array.isArray(hrefs) || !hrefs.every(isAppPath)) return [];
    const { activeIndex, pinned, userId, remembered } = entry as Partial<PersistedTabs>;
    return {
      hrefs,
      activeIndex: Number.isInteger(activeIndex) ? activeIndex! : 0,
      pinned: hrefs.map((_, i) => Array.isArray(pinned) && pinned[i] === true),
      ...(typeof userId === 'string' && { userId }),
      ...(remembered && { remembered }),
    };
  });
}

/** The first argument of a command line that is a link of ours. */
export function deepLinkFrom(argv: string[]): string | undefined {
  return argv.find((argument) => argument.startsWith(`${URL_SCHEME}://`));
}

export interface AppWindowOptions {
  /** Not given: the window is the primary one when none is open. */
  primary?: boolean;
  initialPath?: string;
  initialTabs?: PersistedTabs;
}

export type Windows = ReturnType<typeof createWindows>;

/**
 * The application's windows: the primary one, which start, tray, notices and links bring to the front and whose place
 * is remembered, and any number of others, whose tab sets are.
 */
export function createWindows(options: {
  config: Pick<HostConfig, keyof Addresses | 'isDev' | 'isClone' | 'updateUrl' | 'version' | 'isOwnServer'>;
  files: UserFiles;
  shell: DesktopShell;
  hasLeftOwnServer(): boolean;
  onFocus(): void;
}) {
  const { config, files, shell, hasLeftOwnServer, onFocus } = options;
  const tabsByWindow = new Map<string, PersistedTabs>();
  /** What each window would lose, for those that would lose something. */
  const atStake = new Map<string, string>();
  let pageIsThere = () => {};
  const firstPage = new Promise<void>((resolve) => {
    pageIsThere = resolve;
  });
  let primary: ShellWindow | null = null;
  let quitting = false;
  /** The look of the page that last reported one: the best guess for the next window. */
  let dark = false;

  function getPrimaryWindow(): ShellWindow | null {
    return primary?.destroyed ? null : primary;
  }

  function rememberBounds(window: ShellWindow): void {
    let written = '';
    const write = () => {
      if (window.minimized) return;
      const bounds = { ...window.normalBounds, maximized: window.maximized };
      if (JSON.stringify(bounds) === written) return;
      try {
        files.writeJson(BOUNDS_FILE, bounds);
        written = JSON.stringify(bounds);
      } catch (error) {
        console.error('[windows] the place of the window could not be saved', error);
      }
    };
    window.on('bounds', write);
    window.on('closed', write);
  }

  function createAppWindow(wanted: AppWindowOptions = {}): ShellWindow {
    const isPrimary = wanted.primary ?? !getPrimaryWindow();
    const launch: LaunchConfig = {
      serverUrl: config.serverUrl,
      webUrl: config.webUrl,
      linkUrl: config.linkUrl,
      isOwnServer: config.isOwnServer,
      hasLeftOwnServer: hasLeftOwnServer(),
      isDev: config.isDev,
      version: config.version,
      hasUpdates: hasUpdates(config),
      isPrimary,
      initialPath: wanted.initialPath ?? null,
      initialTabs: wanted.initialTabs ?? null,
    };
    const place = isPrimary
      ? savedBounds(files.readJson(BOUNDS_FILE), shell.workAreas())
      : { bounds: SECONDARY_SIZE, maximized: false };
    const window = shell.openWindow({
      ...place,
      minSize: MIN_SIZE,
      title: APP_NAME,
      background: dark ? THEME_COLORS.dark : THEME_COLORS.light,
      launch,
    });
    if (isPrimary) {
      primary = window;
      rememberBounds(window);
    } else if (wanted.initialTabs) tabsByWindow.set(window.id, wanted.initialTabs);
    window.on('closed', () => {
      // What the person closes isn't opened again at the next start.
      if (!quitting) tabsByWindow.delete(window.id);
      atStake.delete(window.id);
      pageIsThere();
    });
    window.on('focus', () => {
      window.push('window:focus', undefined);
      onFocus();
    });
    window.on('fullscreen', (on) => {
      if (!window.destroyed) window.push('window:fullscreen', on);
    });
    window.on('loaded', () => {
      pageIsThere();
      if (!window.destroyed) window.push('window:fullscreen', window.fullscreen);
    });
    return window;
  }

  /** The sentence about what would be lost with these windows, else "". */
  const lostByEnding = (ending: ShellWindow[]): string => ending.flatMap(({ id }) => atStake.get(id) ?? [])[0] ?? '';

  function saveWindowSession(): void {
    quitting = true;
    files.writeJson(SESSION_FILE, [...tabsByWindow.values()]);
  }

  return {
    /**
     * Done once a window shows its page, or closed before it could. What holds the host up can wait for it, since the
     * page comes from there.
     */
    firstPage,
    createAppWindow,
    getPrimaryWindow,

    setWindowTheme(window: ShellWindow, isDark: boolean): void {
      dark = isDark;
      window.setBackground(isDark ? THEME_COLORS.dark : THEME_COLORS.light);
    },

    /** Keeps the tab set that a secondary window reports; the primary window's page keeps its own. */
    rememberWindowTabs(window: ShellWindow, tabs: PersistedTabs): void {
      if (window === primary || window.destroyed || !Array.isArray(tabs?.hrefs) || tabs.hrefs.length === 0) return;
      tabsByWindow.set(window.id, tabs);
    },

    rememberAtStake(window: ShellWindow, lost: string): void {
      if (lost && !window.destroyed) atStake.set(window.id, String(lost));
      else atStake.delete(window.id);
    },

    lostByEnding,

    /** Does what ends the pages of these windows. Where one would lose something, or more ends, the person decides. */
    async afterAsking(action: string, ending: ShellWindow[], act: () => unknown, more = ''): Promise<void> {
      const lost = [more, lostByEnding(ending)].filter(Boolean).join(' ');
      if (lost) {
        const buttons = [action, 'Stay'];
        const answer = await shell.showMessage({ kind: 'warning', message: `${action} now?`, detail: lost, buttons });
        if (answer !== 0) return;
      }
      await act();
    },

    saveWindowSession,

    /** The tab sets of the last quit. They are handed out once, so that a crash right after doesn't repeat them. */
    takeSavedWindows(): PersistedTabs[] {
      const saved = restorableTabs(files.readJson(SESSION_FILE));
      try {
        files.writeJson(SESSION_FILE, []);
      } catch (error) {
        console.error('[windows] the saved windows could not be forgotten', error);
      }
      return saved;
    },

    focusPrimary(): void {
      const window = getPrimaryWindow() ?? shell.windows().find((open) => !open.destroyed);
      if (window) window.focus();
      else createAppWindow({ primary: true });
    },

    /** Shows an in-app address in the primary window. */
    openPage(href: string): void {
      const window = getPrimaryWindow();
      if (!window) {
        createAppWindow({ primary: true, initialPath: href });
        return;
      }
      window.focus();
      window.push('navigate', href);
    },
  };
}
