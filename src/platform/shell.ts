/**
 * The desktop shell as the host sees it: windows, the bridge to their pages, and what the system offers around them.
 * The host knows only this interface, so that another shell can take the place of the one beside it.
 */
import type { FolderDialog, MessageBox } from '../common/bridge';
import type {
  FindOptions,
  HostMessageName,
  HostMessages,
  HostPushes,
  HostPushName,
  HostRequestName,
  HostRequests,
  LaunchConfig,
} from '../common/desktop';

export type { MessageBox } from '../common/bridge';

export interface Rect {
  x: number;
  y: number;
  width: number;
  height: number;
}

export interface WindowOptions {
  /** Without a position the system chooses one. */
  bounds: { width: number; height: number; x?: number; y?: number };
  minSize: { width: number; height: number };
  maximized?: boolean;
  title: string;
  background: string;
  launch: LaunchConfig;
}

export interface WindowEvents {
  /** Moved, resized, maximised or restored; comes once a movement has settled. */
  bounds: () => void;
  focus: () => void;
  fullscreen: (on: boolean) => void;
  /** The page has finished its first load, and had time to draw itself. */
  loaded: () => void;
  closed: () => void;
}

/** One window. The getters answer what the window last reported, without waiting. */
export interface ShellWindow {
  readonly id: string;
  readonly destroyed: boolean;
  readonly minimized: boolean;
  readonly maximized: boolean;
  readonly fullscreen: boolean;
  readonly focused: boolean;
  /** The address of the page that it shows, as the page reported it last. */
  readonly path: string | null;
  /** The other address of what stands on that page, if it has one. */
  readonly shown: string | null;
  /** Place and size as they are when the window is neither maximised nor full screen. */
  readonly normalBounds: Rect;
  on<K extends keyof WindowEvents>(event: K, listener: WindowEvents[K]): () => void;
  push<K extends HostPushName>(channel: K, payload: HostPushes[K]): void;
  setBackground(color: string): void;
  /** Restores the window when it is minimised and brings it to the front. */
  focus(): void;
  /** Loads the page again, past every cache. */
  reload(): void;
  close(): void;
  find(text: string, options: FindOptions): Promise<{ active: number; matches: number }>;
  stopFind(): void;
}

export type RequestHandlers = {
  [K in HostRequestName]: (
    from: ShellWindow,
    ...args: Parameters<HostRequests[K]>
  ) => ReturnType<HostRequests[K]> | Promise<ReturnType<HostRequests[K]>>;
};
export type MessageHandlers = {
  [K in HostMessageName]: (from: ShellWindow, ...args: Parameters<HostMessages[K]>) => void;
};

export interface ShellEvents {
  /** Another start of the application was refused the lock; this was its command line. */
  'second-instance': (argv: string[]) => void;
  /** A link of our scheme that came without a command line: from the sign-in window. */
  'open-url': (url: string) => void;
  /** The application was called to the front without a window, by the dock or the desktop. */
  activate: () => void;
  'window-all-closed': () => void;
  /** The application is about to end. What a listener returns is waited for, a few seconds at most. */
  'before-quit': () => void | Promise<void>;
}

export interface MenuItem {
  label?: string;
  /** A line between items; the other fields are ignored. */
  separator?: boolean;
  enabled?: boolean;
  onSelect?: () => void;
}

export interface TrayState {
  icon: string;
  tooltip: string;
  menu: MenuItem[];
  onClick?: () => void;
}

export interface NativeNotice {
  title: string;
  body: string;
  silent: boolean;
  onClick?: () => void;
}

export interface ShellOptions {
  name: string;
  appId: string;
  /** The scheme of links that open the application. */
  scheme: string;
  /** The per-user folder of the application's files. */
  userData: string;
  /** The folder of the built page files. */
  pages: string;
  /** The built bridge script. */
  bridge: string;
  /** Answers of this origin get the headers that let pages read them. The browser comes up without knowing it yet. */
  serverOrigin: string | Promise<string>;
  /** Where the server's pictures come from, if that is another origin. */
  webOrigin?: Promise<string>;
  /** The command line that starts this application again, for links and the login item. */
  relaunch: string[];
  /** The application's picture on a Linux desktop. */
  icon?: string;
  /** A development run leaves the login item alone and keeps the browser's own menus. */
  isDev?: boolean;
  /** Awaited at quit, after the windows have gone and before another instance may start. */
  beforeExit?(): unknown;
}

export interface DesktopShell {
  /** False when another instance holds the lock; it has then been given our command line. */
  requestLock(): Promise<boolean>;
  on<K extends keyof ShellEvents>(event: K, listener: ShellEvents[K]): () => void;
  /** Makes the application the system's handler of its link scheme. Fails with a sentence where it can't. */
  registerScheme(): Promise<void>;
  /** Sets the browser going with the first window, whose page waits for `openWindow`. Doesn't wait for the browser. */
  launch(): Promise<void>;
  /**
   * Launches, and waits for the server's origin; nothing below may be called before it has finished. What is opened then
   * appears as soon as the browser runs.
   */
  prepare(): Promise<void>;
  /** Prepares, and waits for the browser. Fails when that can't be started. */
  start(): Promise<void>;
  /** A request without a handler is refused. */
  handle(requests: Partial<RequestHandlers>, messages: Partial<MessageHandlers>): void;
  openWindow(options: WindowOptions): ShellWindow;
  windows(): ShellWindow[];
  focusedWindow(): ShellWindow | null;
  /** The usable area of each display. */
  workAreas(): Rect[];
  /** Opens a web or mail address with the system's own program. */
  openExternal(url: string): Promise<void>;
  /**
   * Opens a page that ends in a link of our scheme: outside, or in a window of ours where such links reach nobody or
   * nothing opens a page.
   */
  openSignIn(url: string): Promise<void>;
  clearCookies(): Promise<void>;
  showMessage(box: MessageBox): Promise<number>;
  pickFolder(dialog: FolderDialog): Promise<string | null>;
  /** Shows, changes or (null) removes the tray icon. False when the system has no tray. */
  setTray(tray: TrayState | null): Promise<boolean>;
  /** False when the system shows no notices. */
  notify(notice: NativeNotice): Promise<boolean>;
  setBadge(count: number): void;
  setLoginItem(open: boolean): Promise<void>;
  /** Runs the quit listeners, closes the windows and ends the process. */
  quit(): void;
}
