import { randomBytes } from 'node:crypto';
import { setTimeout as sleep } from 'node:timers/promises';
import type { BridgeSetup, FromPage, PageTaskName, PageTaskResult, PageTasks } from '../../common/bridge';
import type { FindOptions, HostPushes, HostPushName, PersistedTabs } from '../../common/desktop';
import { emitter } from '../emitter';
import { isOnDisplay } from '../on-display';
import type { Rect, ShellWindow, WindowEvents, WindowOptions } from '../shell';
import { linkPage, type PageLink } from './page-link';
import type { Pipe, Session } from './pipe';

export type PageMessage = Exclude<FromPage, { type: 'task-done' | 'window' | 'paste' }>;

export interface WindowPorts {
  /** The origin of our pages. */
  origin: string;
  /** The text of the bridge script. */
  bridge: string;
  serverOrigin: string;
  onMessage(window: ChromiumWindow, message: PageMessage): void;
  /** Comes with every load, also with the first one in a browser that took over after a crash. */
  onPageLoaded(): void;
  onFocus(window: ChromiumWindow): void;
  onDisplays(areas: Rect[]): void;
  onClosed(window: ChromiumWindow): void;
}

/** What leads to a window while its browser runs. */
interface Contact {
  pipe: Pipe;
  session: Session;
  targetId: string;
  page: PageLink;
}

/** So long a page goes on drawing itself, and fetching what it shows, once its scripts have run. */
const FIRST_FRAMES_MS = 300;

/** How long crashes of a page are remembered: each one within this time delays the next start a little more. */
const CRASHES_MS = 60_000;

function colorOf(hex: string): { r: number; g: number; b: number } {
  const value = Number.parseInt(hex.slice(1), 16);
  return { r: value >> 16, g: (value >> 8) & 255, b: value & 255 };
}

/** One application window of the browser. It outlives the browser: after a crash the next one draws it again. */
export class ChromiumWindow implements ShellWindow {
  destroyed = false;
  minimized = false;
  maximized: boolean;
  fullscreen = false;
  focused = false;
  path: string | null = null;
  shown: string | null = null;
  normalBounds: Rect;

  private readonly events = emitter<WindowEvents>();
  readonly on = this.events.on;
  private contact: Contact | null = null;
  private hasPosition: boolean;
  private background: string;
  private begin = () => {};
  /** The page's scripts have run, or the window was closed before. */
  private readonly begun = new Promise<void>((resolve) => {
    this.begin = resolve;
  });
  private isLoaded = false;
  private isEnding = false;
  private tabs: PersistedTabs | null = null;
  private crashes: number[] = [];
  private prepared!: { done: Promise<void>; finish(): void };

  constructor(
    /** Stands in the window's first address, by which the shell knows the window among the browser's targets. */
    readonly id: string,
    private readonly options: WindowOptions,
    private readonly ports: WindowPorts,
  ) {
    const { x, y, width, height } = options.bounds;
    this.hasPosition = x !== undefined && y !== undefined;
    this.normalBounds = { x: x ?? 0, y: y ?? 0, width, height };
    this.maximized = options.maximized === true;
    this.background = options.background;
    this.expectBrowser();
  }

  private expectBrowser(): void {
    let finish = () => {};
    const done = new Promise<void>((resolve) => {
      finish = resolve;
    });
    this.prepared = { done, finish };
  }

  /**
   * Comes true once the bridge is in place. The window's page is held back until then: the browser may otherwise start
   * it while it still takes in what it was sent.
   */
  whenPrepared(): Promise<void> {
    return this.prepared.done;
  }

  /** What the browser is to open. After a crash it also says on which page the person was. */
  get address(): string {
    const query = new URLSearchParams({ window: this.id });
    if (this.path !== null) query.set('path', this.path);
    return `${this.ports.origin}/?${query}`;
  }

  /** The browser has made the window. */
  attach(pipe: Pipe, sessionId: string, targetId: string): void {
    const session = pipe.session(sessionId);
    const { launch } = this.options;
    const setup: BridgeSetup = {
      connection: randomBytes(16).toString('hex'),
      origin: this.ports.origin,
      platform: process.platform,
      title: this.options.title,
      // After a crash its latest tabs, with all that it remembers: more than an address may hold.
      launch: { ...launch, initialTabs: this.tabs ?? launch.initialTabs },
    };
    const page = linkPage({
      session,
      targetId,
      setup,
      bridge: this.ports.bridge,
      serverOrigin: this.ports.serverOrigin,
      isEnding: () => this.isEnding,
      onMessage: (message) => this.receive(message),
      onLoaded: () => void this.finishLoad(),
      onCrashed: () => void this.restartPage(),
    });
    this.contact = { pipe, session, targetId, page };
    void page.prepared.then(this.prepared.finish);
    this.setBackground(this.background);
    this.takePlace().catch(() => {});
  }

  /** The browser is gone, the window isn't. */
  lose(): void {
    this.contact?.page.end();
    this.contact = null;
    this.focused = false;
    this.expectBrowser();
  }

  /** The window is gone. */
  detach(): void {
    if (this.destroyed) return;
    this.lose();
    this.begin();
    this.destroyed = true;
    this.ports.onClosed(this);
    this.events.emit('closed');
  }

  private receive(message: Exclude<FromPage, { type: 'task-done' }>): void {
    if (message.type === 'window') {
      if (message.focused !== undefined) this.noteFocus(message.focused);
      if (message.moved) this.readState().catch(() => {});
      return;
    }
    if (message.type === 'paste') {
      this.contact?.session.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', commands: ['paste'] }).catch(() => {});
      return;
    }
    if (message.type === 'message') {
      const [reported, shown] = message.args;
      if (message.channel === 'window:active-path') {
        if (typeof reported === 'string') this.path = reported;
        this.shown = typeof shown === 'string' ? shown : null;
      }
      if (message.channel === 'window:tabs') this.tabs = reported as PersistedTabs;
    }
    this.ports.onMessage(this, message);
  }

  private noteFocus(focused: boolean): void {
    const gotFocus = focused && !this.focused;
    this.focused = focused;
    if (!gotFocus) return;
    this.ports.onFocus(this);
    this.events.emit('focus');
  }

  private async finishLoad(): Promise<void> {
    this.isEnding = false;
    this.begin();
    await sleep(FIRST_FRAMES_MS);
    if (this.destroyed) return;
    this.ports.onPageLoaded();
    if (this.isLoaded) return;
    this.isLoaded = true;
    this.events.emit('loaded');
  }

  private async restartPage(): Promise<void> {
    const now = Date.now();
    this.crashes = [...this.crashes.filter((at) => now - at < CRASHES_MS), now];
    console.error('[shell] a page crashed and starts again');
    const delay = (this.crashes.length - 1) * 1000;
    if (delay) await new Promise((resolve) => setTimeout(resolve, delay));
    this.contact?.session.send('Page.navigate', { url: this.address }).catch(() => {});
  }

  /** Puts the window where it was asked for, unless no display reaches there any more. */
  private async takePlace(): Promise<void> {
    const { pipe, session, targetId } = this.contact!;
    const [{ windowId }, areas] = await Promise.all([
      pipe.send('Browser.getWindowForTarget', { targetId }),
      session.send('Emulation.getScreenInfos').then(
        ({ screenInfos }) =>
          screenInfos.map(({ availLeft, availTop, availWidth, availHeight }) => ({
            x: availLeft,
            y: availTop,
            width: availWidth,
            height: availHeight,
          })),
        () => [],
      ),
    ]);
    if (areas.length) this.ports.onDisplays(areas);
    const { maximized } = this;
    const { x, y, width, height } = this.normalBounds;
    const position = this.hasPosition && (areas.length === 0 || isOnDisplay(x, y, areas)) ? { left: x, top: y } : {};
    // Refused where the desktop has maximised the window by itself, as some do when it nearly fills the screen.
    await pipe.send('Browser.setWindowBounds', { windowId, bounds: { ...position, width, height } }).catch(() => {});
    if (maximized) await pipe.send('Browser.setWindowBounds', { windowId, bounds: { windowState: 'maximized' } });
    await this.readState();
  }

  private async readState(): Promise<void> {
    const { pipe, targetId } = this.contact!;
    const { windowId, bounds } = await pipe.send('Browser.getWindowForTarget', { targetId });
    const { left = 0, top = 0, width = 0, height = 0, windowState } = bounds;
    const wasFullscreen = this.fullscreen;
    this.minimized = windowState === 'minimized';
    this.fullscreen = windowState === 'fullscreen';
    // A window that is minimised or full screen keeps what it was before.
    if (windowState === 'maximized' || windowState === 'normal') this.maximized = windowState === 'maximized';
    if (windowState === 'normal') {
      const { minSize } = this.options;
      const size = { width: Math.max(width, minSize.width), height: Math.max(height, minSize.height) };
      this.normalBounds = { x: left, y: top, ...size };
      this.hasPosition = true;
      // The browser knows no minimum size, so a window that was drawn too small grows back once it is let go.
      if (size.width !== width || size.height !== height) {
        await pipe.send('Browser.setWindowBounds', { windowId, bounds: size });
      }
    }
    if (this.fullscreen !== wasFullscreen) this.events.emit('fullscreen', this.fullscreen);
    this.events.emit('bounds');
  }

  push<K extends HostPushName>(channel: K, payload: HostPushes[K]): void {
    this.contact?.page.send({ type: 'push', channel, payload });
  }

  answer(id: number, outcome: { value?: unknown } | { error: string }): void {
    this.contact?.page.send({ type: 'answer', id, ...outcome });
  }

  /** Has the bridge script do something in the page, once the page is there. Fails when the page goes away. */
  async run<K extends PageTaskName>(name: K, ...args: Parameters<PageTasks[K]>): Promise<PageTaskResult<K>> {
    await this.begun;
    if (!this.contact) throw new Error('The window is gone.');
    return this.contact.page.run(name, ...args);
  }

  setBackground(color: string): void {
    this.background = color;
    // Shows until a page has drawn its own.
    this.contact?.session
      .send('Emulation.setDefaultBackgroundColorOverride', { color: colorOf(color) })
      .catch(() => {});
  }

  focus(): void {
    void this.bringUp().catch(() => {});
  }

  private async bringUp(): Promise<void> {
    if (!this.contact) return;
    const { pipe, session, targetId } = this.contact;
    const { windowId, bounds } = await pipe.send('Browser.getWindowForTarget', { targetId });
    if (bounds.windowState === 'minimized') {
      await pipe.send('Browser.setWindowBounds', { windowId, bounds: { windowState: 'normal' } });
    }
    await pipe.send('Target.activateTarget', { targetId });
    // The desktop may have refused, and a page that thinks it never lost the focus doesn't report it.
    const { result } = await session.send('Runtime.evaluate', { expression: 'document.hasFocus()' });
    this.noteFocus(result.value === true);
  }

  reload(): void {
    this.isEnding = true;
    this.contact?.session.send('Page.reload', { ignoreCache: true }).catch(() => {});
  }

  close(): void {
    this.isEnding = true;
    if (this.contact) this.contact.session.send('Page.close').catch(() => {});
    else this.detach();
  }

  async find(text: string, options: FindOptions) {
    return this.run('find', text, options).catch(() => ({ active: 0, matches: 0 }));
  }

  stopFind(): void {
    this.run('stop-find').catch(() => {});
  }
}
