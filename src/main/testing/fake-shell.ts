import type { HostMessageName, HostMessages, HostPushName, HostRequestName, HostRequests } from '../../common/desktop';
import type {
  DesktopShell,
  MessageBox,
  MessageHandlers,
  NativeNotice,
  Rect,
  RequestHandlers,
  ShellEvents,
  ShellWindow,
  TrayState,
  WindowEvents,
  WindowOptions,
} from '../../platform/shell';

function emitter<Events extends { [K in keyof Events]: (...args: never[]) => unknown }>() {
  const listeners = new Map<keyof Events, Set<(...args: never[]) => unknown>>();
  return {
    on<K extends keyof Events>(event: K, listener: Events[K]): () => void {
      const held = listeners.get(event) ?? new Set();
      listeners.set(event, held.add(listener));
      return () => held.delete(listener);
    },
    emit: <K extends keyof Events>(event: K, ...args: Parameters<Events[K]>) =>
      Promise.all([...(listeners.get(event) ?? [])].map((listener) => listener(...args))),
  };
}

/** A window without a screen: it does what it is told and remembers what its page was sent. */
export class FakeWindow implements ShellWindow {
  destroyed = false;
  minimized = false;
  maximized: boolean;
  fullscreen = false;
  focused = false;
  path: string | null = null;
  shown: string | null = null;
  normalBounds: Rect;
  background: string;
  reloads = 0;
  searches: string[] = [];
  readonly pushes: [HostPushName, unknown][] = [];
  private readonly events = emitter<WindowEvents>();
  readonly on = this.events.on;
  readonly emit = this.events.emit;

  constructor(
    readonly id: string,
    readonly options: WindowOptions,
    private readonly shell: FakeShell,
  ) {
    this.normalBounds = { x: 0, y: 0, ...options.bounds };
    this.maximized = options.maximized === true;
    this.background = options.background;
  }

  push = (channel: HostPushName, payload: unknown) => void this.pushes.push([channel, payload]);
  /** What was pushed on one channel, oldest first. */
  pushed = (channel: HostPushName) => this.pushes.filter(([name]) => name === channel).map(([, payload]) => payload);
  setBackground = (color: string) => {
    this.background = color;
  };
  focus = () => {
    this.minimized = false;
    this.shell.blur();
    this.focused = true;
    void this.emit('focus');
  };
  reload = () => {
    this.reloads += 1;
  };
  close = () => {
    if (this.destroyed) return;
    this.shell.beforeClose?.(this);
    this.destroyed = true;
    this.focused = false;
    void this.emit('closed');
    if (this.shell.windows().length === 0) void this.shell.emit('window-all-closed');
  };
  find = async (text: string) => {
    this.searches.push(text);
    return { active: 1, matches: text.length };
  };
  stopFind = () => void this.searches.push('');
}

/** The desktop shell of the host's tests: no browser, no desktop, everything asked of it on record. */
export class FakeShell implements DesktopShell {
  readonly opened: FakeWindow[] = [];
  readonly external: string[] = [];
  readonly notices: NativeNotice[] = [];
  readonly boxes: MessageBox[] = [];
  tray: TrayState | null = null;
  badge = 0;
  loginItem = false;
  hasCookies = true;
  ended = false;
  /** What the system has to offer. */
  hasTray = true;
  hasNotices = true;
  answerToBox = 0;
  pickedFolder: string | null = null;
  areas: Rect[] = [{ x: 0, y: 0, width: 1920, height: 1080 }];
  /** Runs while a window closes, as a page's last script does. */
  beforeClose: ((window: FakeWindow) => void) | null = null;

  private requests!: RequestHandlers;
  private messages!: MessageHandlers;
  private readonly events = emitter<ShellEvents>();
  readonly on = this.events.on;
  readonly emit = this.events.emit;

  requestLock = async () => true;
  registerScheme = async () => {};
  launch = async () => {};
  prepare = async () => {};
  start = async () => {};
  handle = (requests: RequestHandlers, messages: MessageHandlers) => {
    this.requests = requests;
    this.messages = messages;
  };
  openWindow = (options: WindowOptions) => {
    const window = new FakeWindow(String(this.opened.length + 1), options, this);
    this.opened.push(window);
    window.focus();
    queueMicrotask(() => void window.emit('loaded'));
    return window;
  };
  windows = () => this.opened.filter((window) => !window.destroyed);
  focusedWindow = () => this.windows().find((window) => window.focused) ?? null;
  blur = () => {
    for (const window of this.opened) window.focused = false;
  };
  workAreas = () => this.areas;
  openExternal = async (url: string) => void this.external.push(url);
  openSignIn = this.openExternal;
  clearCookies = async () => {
    this.hasCookies = false;
  };
  showMessage = async (box: MessageBox) => {
    this.boxes.push(box);
    return this.answerToBox;
  };
  pickFolder = async () => this.pickedFolder;
  setTray = async (tray: TrayState | null) => {
    this.tray = this.hasTray ? tray : null;
    return this.hasTray && tray !== null;
  };
  notify = async (notice: NativeNotice) => {
    if (this.hasNotices) this.notices.push(notice);
    return this.hasNotices;
  };
  setBadge = (count: number) => {
    this.badge = count;
  };
  setLoginItem = async (open: boolean) => {
    this.loginItem = open;
  };
  quit = () => {
    void this.emit('before-quit').then(() => {
      for (const window of this.windows()) window.close();
      this.ended = true;
    });
  };

  /** A page's request. */
  request<K extends HostRequestName>(
    from: ShellWindow,
    channel: K,
    ...args: unknown[]
  ): Promise<ReturnType<HostRequests[K]>> {
    const handler = this.requests[channel] as (from: ShellWindow, ...args: unknown[]) => never;
    return Promise.resolve().then(() => handler(from, ...args));
  }

  /** A page's message. */
  send<K extends HostMessageName>(
    from: ShellWindow,
    channel: K,
    ...args: Parameters<HostMessages[K]> | unknown[]
  ): void {
    (this.messages[channel] as (from: ShellWindow, ...args: unknown[]) => void)(from, ...args);
  }

  /** The entry of the tray menu that begins with the label. */
  trayItem = (label: string) => this.tray?.menu.find((item) => item.label?.startsWith(label));
}
