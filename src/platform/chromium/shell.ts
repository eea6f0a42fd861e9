import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import type { HostMessageName, HostRequestName } from '../../common/desktop';
import { succeeds } from '../../common/succeeds';
import { setBadge } from '../dbus/badge';
import { createNotices } from '../dbus/notices';
import { sessionBus } from '../dbus/session-bus';
import { createTrayIcon } from '../dbus/tray';
import { emitter } from '../emitter';
import { type InstanceLock, lockInstance } from '../instance-lock';
import { registerLinkScheme } from '../link-scheme';
import { setLoginItem } from '../login-item';
import { isExternalUrl, openExternal } from '../open-external';
import { isSameOrigin } from '../same-origin';
import type { DesktopShell, MessageHandlers, Rect, RequestHandlers, ShellEvents, ShellOptions } from '../shell';
import { showInSystemWindow } from '../system-window.mjs';
import { type Browser, hasDisplay, startBrowser } from './browser';
import { createDialogs } from './dialogs';
import { findBrowser } from './find-browser.mjs';
import { type FirstWindow, newWindowId, reserveFirstWindow, type Target } from './first-window';
import { createNoticePage, type NoticePage } from './notice-page';
import { EMPTY_PAGE, type PageServer, servePages } from './page-server';
import type { Pipe } from './pipe';
import { createSignInWindow, type SignInWindow } from './sign-in-window';
import { ChromiumWindow, type PageMessage } from './window';

const PAGE_HOST = 'nuvra.localhost';
const PAGE_ORIGIN = `http://${PAGE_HOST}`;

/** What quit listeners may take altogether, and after them the pages to close. */
const LISTENERS_MS = 8000;
const PAGES_MS = 1000;

/** So long a window without an address may wait for one. */
const ADDRESS_MS = 3000;

/** A browser that ends so often within a minute can't be kept alive. */
const MAX_CRASHES = 5;

/** Until the first window is there, nobody knows the displays; every place counts as one that a display shows. */
const ANYWHERE: Rect = { x: -100_000, y: -100_000, width: 200_000, height: 200_000 };

const sentenceOf = (error: unknown) => (error instanceof Error ? error.message : String(error));

type AnyHandler = (from: ChromiumWindow, ...args: unknown[]) => unknown;

/** The desktop shell whose windows an installed Chromium, Chrome or Edge draws. */
export function createShell(options: ShellOptions, platform: NodeJS.Platform = process.platform): DesktopShell {
  const events = emitter<ShellEvents>();
  const windows = new Map<string, ChromiumWindow>();
  const bySession = new Map<string, ChromiumWindow>();
  const bus = sessionBus();
  const notices = createNotices(bus, options);
  const setTray = createTrayIcon(bus, options);
  const dialogs = createDialogs(windowForDialog);

  let requests: Partial<RequestHandlers> | null = null;
  let messages: Partial<MessageHandlers> | null = null;
  let lock: InstanceLock | null = null;
  let pages: PageServer | null = null;
  let bridge = '';
  let serverOrigin = '';
  let browser: Promise<Browser> | null = null;
  let launched: Promise<void> | null = null;
  let firstWindow: FirstWindow | null = null;
  let signInWindow: SignInWindow | null = null;
  let noticePage: NoticePage | null = null;
  let schemeRegistered: Promise<void> | null = null;
  let crashes: number[] = [];
  let displays: Rect[] = [ANYWHERE];
  let ending: Promise<void> | null = null;

  /** The browser that draws our windows can stand in as the person's own, where the system has none set. */
  const openOutside = async (url: string) =>
    openExternal(url, [findBrowser(), '--no-first-run', ...(process.getuid?.() === 0 ? ['--no-sandbox'] : [])]);

  /** Links and scripts of a page that lead out of the application: to the person's own programs, or nowhere. */
  function leave(url: string): void {
    if (!isExternalUrl(url) || isSameOrigin(url, PAGE_ORIGIN)) return;
    // The address goes with the sentence, so that the person can still take it elsewhere.
    openOutside(url).catch((error) =>
      dialogs.showMessage({ kind: 'warning', message: sentenceOf(error), detail: url, buttons: ['OK'] }),
    );
  }

  async function answerRequest(from: ChromiumWindow, id: number, channel: string, args: unknown[]): Promise<void> {
    try {
      const known = requests && Object.hasOwn(requests, channel);
      const handler = known ? (requests![channel as HostRequestName] as AnyHandler) : null;
      const value = handler ? handler(from, ...args) : dialogs.folderRequest(from, channel, args);
      if (value === null && !handler) throw new Error('The application does not offer this.');
      from.answer(id, { value: await value });
    } catch (error) {
      from.answer(id, { error: sentenceOf(error) });
    }
  }

  function receive(from: ChromiumWindow, message: PageMessage): void {
    if (message.type === 'request') {
      void answerRequest(from, message.id, message.channel, message.args);
    } else if (message.type === 'leave') {
      leave(message.url);
    } else if (messages && Object.hasOwn(messages, message.channel)) {
      try {
        (messages[message.channel as HostMessageName] as AnyHandler)(from, ...message.args);
      } catch (error) {
        console.error(`[shell] ${message.channel}`, error);
      }
    }
  }

  /** The window in which a dialog is drawn. Without one the application is asked for it. */
  function windowForDialog(): ChromiumWindow | null {
    if (windows.size === 0) events.emit('activate');
    const open = [...windows.values()];
    return open.find((window) => window.focused) ?? open[0] ?? null;
  }

  function attach(window: ChromiumWindow, { pipe, sessionId, targetId }: Target): void {
    bySession.set(sessionId, window);
    window.attach(pipe, sessionId, targetId);
  }

  /** The window of a link in a frame without our origin: it has no address before it may begin to load. */
  function leaveOnceAddressed(pipe: Pipe, sessionId: string, targetId: string): void {
    const session = pipe.session(sessionId);
    const ignore = () => {};
    const close = () => void pipe.send('Target.closeTarget', { targetId }).catch(ignore);
    const timer = setTimeout(close, ADDRESS_MS);
    let isAddressed = false;
    const onAddress = (url: string) => {
      if (isAddressed) return;
      isAddressed = true;
      clearTimeout(timer);
      close();
      leave(url);
    };
    // The first tells of mail too, the second also holds the request back.
    session.on('Page.frameStartedNavigating', ({ url }) => onAddress(url));
    session.on('Fetch.requestPaused', ({ request }) => onAddress(request.url));
    session.send('Page.enable').catch(ignore);
    session.send('Fetch.enable', {}).catch(ignore);
    session.send('Runtime.runIfWaitingForDebugger').catch(ignore);
  }

  function watchTargets(pipe: Pipe): void {
    pipe.on('Target.attachedToTarget', ({ sessionId, targetInfo }) => {
      const { targetId, url, type } = targetInfo;
      // The hidden page for notices, which isn't a window.
      if (type !== 'page') return;
      const key = isSameOrigin(url, PAGE_ORIGIN) ? new URL(url).searchParams.get('window') : null;
      const window = key === null ? undefined : windows.get(key);
      if (window) {
        attach(window, { pipe, sessionId, targetId });
      } else if (firstWindow && key === firstWindow.id) {
        firstWindow.target = { pipe, sessionId, targetId };
      } else if (url === signInWindow?.url) {
        signInWindow.attach(pipe, sessionId, targetId);
      } else if (url.startsWith('devtools:')) {
        pipe
          .session(sessionId)
          .send('Runtime.runIfWaitingForDebugger')
          .catch(() => {});
      } else {
        // A window of the browser's own. Where a page of ours asked for it, the address is still wanted.
        if (targetInfo.openerId && !url) leaveOnceAddressed(pipe, sessionId, targetId);
        else pipe.send('Target.closeTarget', { targetId }).catch(() => {});
        if (targetInfo.openerId) leave(url);
        // On a Mac the Dock shows the browser, which answers a click there with such a window.
        else if (platform === 'darwin') events.emit('activate');
      }
    });
    pipe.on('Target.detachedFromTarget', ({ sessionId }) => {
      pipe.drop(sessionId);
      if (sessionId === firstWindow?.target?.sessionId) firstWindow = null;
      bySession.get(sessionId)?.detach();
      bySession.delete(sessionId);
    });
  }

  async function bringUpBrowser(): Promise<Browser> {
    const started = await startBrowser(
      {
        program: findBrowser(),
        profile: join(options.userData, 'browser'),
        appId: options.appId,
        pageHost: PAGE_HOST,
        pagePort: pages!.port,
        firstWindow: firstWindow ? `${PAGE_ORIGIN}/?window=${firstWindow.id}` : undefined,
      },
      replaceBrowser,
    );
    const { pipe } = started;
    watchTargets(pipe);
    noticePage = createNoticePage(pipe, PAGE_ORIGIN + EMPTY_PAGE);
    await Promise.all([
      pipe.send('Browser.grantPermissions', {
        origin: PAGE_ORIGIN,
        permissions: [
          'audioCapture',
          'clipboardReadWrite',
          'clipboardSanitizedWrite',
          'durableStorage',
          'notifications',
        ],
      }),
      pipe.send('Target.setAutoAttach', {
        autoAttach: true,
        waitForDebuggerOnStart: true,
        flatten: true,
        filter: [{ type: 'page' }],
      }),
    ]);
    return started;
  }

  function show(window: ChromiumWindow): void {
    browser?.then(
      (running) => running.openWindow(window.address),
      () => {},
    );
  }

  function giveUp(reason: string): void {
    console.error(reason);
    showInSystemWindow(options.name, reason);
    shell.quit();
  }

  /** The browser ended by itself: another one takes over, with the windows as they were. */
  function replaceBrowser(inOrder: boolean): void {
    if (ending) return;
    // On a Mac the browser gets Cmd+Q and "Quit" of the Dock.
    if (platform === 'darwin' && inOrder) {
      shell.quit();
      return;
    }
    const now = Date.now();
    crashes = [...crashes.filter((at) => now - at < 60_000), now];
    for (const window of windows.values()) window.lose();
    bySession.clear();
    firstWindow = null;
    noticePage = null;
    if (crashes.length > MAX_CRASHES) {
      giveUp('The browser that draws the windows keeps ending. Nuvra quits.');
      return;
    }
    browser = bringUpBrowser();
    browser.catch((error) => giveUp(sentenceOf(error)));
    for (const window of windows.values()) show(window);
  }

  async function launch(): Promise<void> {
    pages = await servePages({
      pages: options.pages,
      host: PAGE_HOST,
      serverOrigin: options.serverOrigin,
      webOrigin: options.webOrigin,
      whenPrepared: (id) =>
        id === firstWindow?.id
          ? firstWindow.taken.then((window) => window.whenPrepared())
          : windows.get(id)?.whenPrepared(),
    });
    firstWindow = reserveFirstWindow();
    browser = bringUpBrowser();
    // `start` reports a failure.
    browser.catch(() => {});
  }

  /** Where the desktop's bus takes no notices, the browser shows them. */
  async function prepareNotices(): Promise<void> {
    if (hasDisplay() && !(await notices.canNotify())) noticePage?.ensure();
  }

  async function openSignIn(url: string): Promise<void> {
    if (await succeeds(shell.registerScheme().then(() => openOutside(url)))) return;
    if (!/^https?:\/\//i.test(url) || !URL.canParse(url)) throw new Error('The sign-in page has no web address.');
    signInWindow?.close();
    const onLink = (link: string) => events.emit('open-url', link);
    const window = createSignInWindow({ ...options, url, serverOrigin, onLink, onLeave: leave });
    signInWindow = window;
    (await browser)?.openWindow(window.url);
  }

  async function end(): Promise<void> {
    lock?.stopListening();
    await Promise.race([Promise.allSettled(events.emit('before-quit')), sleep(LISTENERS_MS)]);
    const running = await browser?.catch(() => null);
    const closed = [...windows.values()].map((window) => new Promise<void>((done) => window.on('closed', done)));
    for (const window of windows.values()) window.close();
    await Promise.race([Promise.all(closed), sleep(PAGES_MS)]);
    await running?.end();
    pages?.close();
    await options.beforeExit?.();
    lock?.release();
    process.exit();
  }

  const shell: DesktopShell = {
    on: events.on,

    async requestLock() {
      lock = await lockInstance(options.userData, process.argv, (argv) => events.emit('second-instance', argv));
      return lock !== null;
    },

    registerScheme() {
      schemeRegistered ??= registerLinkScheme(options);
      return schemeRegistered;
    },

    launch() {
      launched ??= launch();
      return launched;
    },

    async prepare() {
      await shell.launch();
      [bridge, serverOrigin] = await Promise.all([readFile(options.bridge, 'utf8'), options.serverOrigin]);
      // Called off meanwhile: nothing may begin any more.
      await ending;
    },

    async start() {
      await shell.prepare();
      await browser;
      await ending;
    },

    handle(requestHandlers, messageHandlers) {
      requests = requestHandlers;
      messages = messageHandlers;
    },

    openWindow(windowOptions) {
      const reserved = firstWindow;
      firstWindow = null;
      const window = new ChromiumWindow(reserved?.id ?? newWindowId(), windowOptions, {
        origin: PAGE_ORIGIN,
        bridge,
        serverOrigin,
        onMessage: receive,
        onPageLoaded: () => void prepareNotices(),
        onFocus(focused) {
          for (const other of windows.values()) if (other !== focused) other.focused = false;
        },
        onDisplays(areas) {
          displays = areas;
        },
        onClosed(closed) {
          windows.delete(closed.id);
          if (windows.size === 0 && !ending) setImmediate(() => events.emit('window-all-closed'));
        },
      });
      windows.set(window.id, window);
      if (reserved?.target) attach(window, reserved.target);
      if (reserved) reserved.take(window);
      else show(window);
      return window;
    },

    windows: () => [...windows.values()],
    focusedWindow: () => [...windows.values()].find((window) => window.focused) ?? null,
    workAreas: () => displays,
    openExternal: openOutside,
    openSignIn,
    async clearCookies() {
      await (await browser)?.pipe.send('Storage.clearCookies', {});
    },
    showMessage: dialogs.showMessage,
    pickFolder: dialogs.pickFolder,
    setTray,
    notify: async (notice) => (await notices.notify(notice)) || ((await noticePage?.notify(notice)) ?? false),
    setBadge: (count) => void setBadge(bus, options.appId, count).catch(() => {}),
    async setLoginItem(open) {
      if (!options.isDev) await setLoginItem(open, options);
    },

    quit() {
      ending ??= end();
    },
  };
  return shell;
}
