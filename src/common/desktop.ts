/**
 * What a page and the desktop host say to each other. Every channel stands once in one of the three tables below;
 * the host's handlers and the page's `ploveDesktop` are typed from them.
 */
import type { ChatMessage } from './chat';
import type { HostMenuAction } from './host-menu';
import type { RoomAgent, RoomInfo, RoomListItem } from './rooms';
import type { ActiveRun, AgentToolInfo } from './worker';

/** The tab set of a window, as it is kept over a restart. */
export interface PersistedTabs {
  hrefs: string[];
  activeIndex: number;
  pinned: boolean[];
  /** Whose tabs they are; older sets don't say. */
  userId?: string;
  /** What the window remembers for itself. */
  remembered?: Record<string, unknown>;
}

/** What a window is started with. */
export interface LaunchConfig {
  serverUrl: string;
  /** The server's pages, as they open on this computer. */
  webUrl: string;
  /** What links for others begin with, where that is another address. */
  linkUrl?: string;
  /** Whether the server is the one that this application brings itself. */
  isOwnServer?: boolean;
  /** Somebody has worked on that one here before, and what they made is still there. */
  hasLeftOwnServer?: boolean;
  isDev: boolean;
  version: string;
  /** Whether this build takes newer versions from a feed. */
  hasUpdates?: boolean;
  isPrimary: boolean;
  initialPath: string | null;
  initialTabs: PersistedTabs | null;
}

export interface AuthUser {
  id: string;
  email: string;
  name: string;
}

export interface AuthState {
  token: string;
  user: AuthUser;
}

export interface DesktopSettings {
  localAgentsEnabled: boolean;
  notifyApprovals: boolean;
  notifyReviews: boolean;
  notifyRuns: boolean;
  openAtLogin: boolean;
  runInBackground: boolean;
}

export interface WorkerStatus {
  state: 'off' | 'connecting' | 'connected' | 'disconnected' | 'error';
  message?: string;
  workerId?: string;
  activeRuns: ActiveRun[];
}

export type WorkerLogLevel = 'info' | 'detail' | 'success' | 'warn' | 'error';

export interface WorkerLogLine {
  at: number;
  level: WorkerLogLevel;
  message: string;
}

export interface SessionSummary {
  id: string;
  name: string;
  workingAgents: number;
  pendingApprovals: number;
}

export type HubConnectionState = 'online' | 'connecting' | 'offline';

export interface UpdateReadyState {
  version: string;
  mode: 'download' | 'install';
}

export interface FindOptions {
  forward: boolean;
  /** Goes on to the next match. */
  findNext: boolean;
  /** More of the page is known: counts anew, and doesn't scroll away from what the person reads. */
  isRecount?: boolean;
}

export interface FindResult {
  active: number;
  matches: number;
}

/** A place where somebody writes, and what the page has to know of it, as JSON. */
export type UnsentText = [place: string, text: string];

export interface DesktopBootstrap {
  auth: AuthState | null;
  settings: DesktopSettings;
  worker: WorkerStatus;
  sessions: SessionSummary[];
  connection: HubConnectionState;
  /** What was written last, which the browser may not have stored before it ended. */
  unsent: UnsentText[];
  /** The application's own server makes itself ready, and answers nobody yet. */
  isServerStarting: boolean;
  /** Why that server can't start again after it broke down; "" while it runs or still tries. */
  serverFailure: string;
}

/** A detected agent tool; the Cursor entry also says whether it is signed in. */
export interface CheckedAgentTool extends AgentToolInfo {
  signedIn?: boolean;
  account?: string;
  error?: string;
}

/** A page of a room's cached transcript, oldest first. */
export interface OfflineChat {
  messages: ChatMessage[];
  agents: RoomAgent[];
  hasMoreHistory: boolean;
  hasMoreByAgent: Record<string, boolean>;
  syncedAt: number;
  /** Set while the cache itself holds messages older than this page. */
  olderCached?: { ts: number; id: string };
}

/** A room's record, or only its id for one that is still listed and stays as it is stored. */
type RoomToSave = RoomInfo | RoomListItem | string;

/** So many rooms of a list are stored. */
export const MAX_OFFLINE_ROOMS = 500;
/** Of each room, the newest. */
export const MAX_OFFLINE_MESSAGES = 4000;

export interface OfflineUpsertPatch {
  agents?: RoomAgent[];
  hasMoreHistory?: boolean;
  hasMoreByAgent?: Record<string, boolean>;
  clearHasMoreByAgent?: boolean;
}

export interface TranscriptCommitOptions {
  complete: boolean;
  room?: RoomInfo | null;
  agents?: RoomAgent[];
}

/** Every request that a page can make of the host: its arguments and its answer. */
export interface HostRequests {
  'app:bootstrap': () => DesktopBootstrap;
  'auth:sign-in': () => void;
  'auth:sign-out': () => void;
  /** Starts the application again, with the server that it brings itself. */
  'server:use-own': () => void;
  'settings:update': (patch: Partial<DesktopSettings>) => DesktopSettings;
  'worker:status': () => WorkerStatus;
  'worker:logs': () => WorkerLogLine[];
  'worker:tools': () => CheckedAgentTool[];
  'worker:cursor-login': () => boolean;
  'update:ready': () => UpdateReadyState | null;
  'update:install': () => void;
  'update:check': () => void;
  'shell:open-external': (url: string) => void;
  'window:open': (path?: string) => void;
  'window:fullscreen': () => boolean;
  'offline:list-rooms': (scopeKey: string) => (RoomInfo | RoomListItem)[];
  'offline:get-room': (roomId: string) => RoomInfo | null;
  'offline:get-chat': (roomId: string, before?: { ts: number; id: string }) => OfflineChat | null;
  'offline:save-rooms': (rooms: RoomToSave[], replaceScopeKey?: string) => boolean;
  'offline:touch-room': (roomId: string) => boolean;
  'offline:upsert-messages': (roomId: string, messages: ChatMessage[], patch?: OfflineUpsertPatch) => boolean;
  'offline:commit-transcript': (roomId: string, messages: ChatMessage[], opts: TranscriptCommitOptions) => boolean;
  'offline:list-backfill': (limit: number) => string[];
  /** Copies the newest of a room's transcript from the server, past the page. */
  'offline:copy-room': (roomId: string) => void;
}

/** One-way messages from a page to the host. */
export interface HostMessages {
  /** `shown` is the address by which notices name what stands on that page, where it is another one. */
  'window:active-path': (path: string | null, shown?: string | null) => void;
  'window:tabs': (tabs: PersistedTabs) => void;
  /** What closing the window would lose, as a sentence; "" for nothing. */
  'window:at-stake': (lost: string) => void;
  'unsent:keep': (...unsent: UnsentText) => void;
  'window:close': () => void;
  'window:theme': (dark: boolean) => void;
  'find:start': (search: Partial<FindOptions> & { text: string }) => void;
  'find:stop': () => void;
  'menu:select': (action: HostMenuAction) => void;
  'worker:wake': () => void;
}

/** One-way pushes from the host to a page. */
export interface HostPushes {
  'auth:changed': AuthState | null;
  'auth:error': string;
  'settings:changed': DesktopSettings;
  'sessions:summary': SessionSummary[];
  'connection:state': HubConnectionState;
  'server:failure': string;
  'worker:status': WorkerStatus;
  'worker:log': WorkerLogLine;
  'update:ready': UpdateReadyState;
  navigate: string;
  shortcut: string;
  'find:result': FindResult;
  'window:fullscreen': boolean;
  'window:focus': undefined;
}

export type HostRequestName = keyof HostRequests;
export type HostMessageName = keyof HostMessages;
export type HostPushName = keyof HostPushes;

/** The page's private way to the host. */
interface HostConnection {
  request<Result>(channel: string, args: unknown[]): Promise<Result>;
  sendMessage(channel: string, args: unknown[]): void;
  subscribe(channel: string, callback: (payload: never) => void): () => void;
}

/** What the bridge script publishes into every page of ours. */
export type PloveDesktop = ReturnType<typeof ploveDesktop>;

/**
 * The object through which pages reach the host. Each member passes on its own arguments only, so that a page may hand
 * it to a button as it is.
 */
export function ploveDesktop(connection: HostConnection, platform: string, launch: LaunchConfig) {
  async function request<K extends HostRequestName>(channel: K, ...args: Parameters<HostRequests[K]>) {
    try {
      return await connection.request<ReturnType<HostRequests[K]>>(channel, args);
    } catch (error) {
      // Pages cut off everything before the sentence.
      throw new Error(`Error invoking remote method '${channel}': ${error}`);
    }
  }
  const send = <K extends HostMessageName>(channel: K, ...args: Parameters<HostMessages[K]>) =>
    connection.sendMessage(channel, args);
  const on =
    <K extends HostPushName>(channel: K) =>
    (callback: (payload: HostPushes[K]) => void) =>
      connection.subscribe(channel, callback);

  return {
    platform,
    launch,
    bootstrap: () => request('app:bootstrap'),
    auth: {
      signIn: () => request('auth:sign-in'),
      signOut: () => request('auth:sign-out'),
      onChange: on('auth:changed'),
      onError: on('auth:error'),
    },
    switchToOwnServer: () => request('server:use-own'),
    settings: {
      update: (patch: Partial<DesktopSettings>) => request('settings:update', patch),
      onChange: on('settings:changed'),
    },
    onSessions: on('sessions:summary'),
    onConnection: on('connection:state'),
    onServerFailure: on('server:failure'),
    onNavigate: on('navigate'),
    reportActivePath: (path: string | null, shown?: string | null) => send('window:active-path', path, shown),
    reportTabs: (tabs: PersistedTabs) => send('window:tabs', tabs),
    reportAtStake: (lost: string) => send('window:at-stake', lost),
    /** Keeps what is being written until the browser has stored it. */
    keepUnsent: (place: string, text: string) => send('unsent:keep', place, text),
    find: {
      start: (text: string, options?: Partial<FindOptions>) => send('find:start', { ...options, text }),
      stop: () => send('find:stop'),
      onResult: on('find:result'),
    },
    worker: {
      status: () => request('worker:status'),
      logs: () => request('worker:logs'),
      checkTools: () => request('worker:tools'),
      loginCursor: () => request('worker:cursor-login'),
      /** The server can be reached again: the worker needn't wait for its next try. */
      wake: () => send('worker:wake'),
      onStatus: on('worker:status'),
      onLog: on('worker:log'),
    },
    updates: {
      ready: () => request('update:ready'),
      install: () => request('update:install'),
      check: () => request('update:check'),
      onReady: on('update:ready'),
    },
    /** Carries out an entry of `HOST_MENU`. */
    selectMenu: (action: HostMenuAction) => send('menu:select', action),
    openExternal: (url: string) => request('shell:open-external', url),
    openWindow: (path?: string) => request('window:open', path),
    closeWindow: () => send('window:close'),
    isFullscreen: () => request('window:fullscreen'),
    onFullscreen: on('window:fullscreen'),
    setTheme: (dark: boolean) => send('window:theme', dark),
    onShortcut: on('shortcut'),
    onWindowFocus: on('window:focus'),
    offline: {
      listRooms: (scopeKey: string) => request('offline:list-rooms', scopeKey),
      getRoom: (roomId: string) => request('offline:get-room', roomId),
      getChat: (roomId: string, before?: { ts: number; id: string }) => request('offline:get-chat', roomId, before),
      saveRooms: (rooms: RoomToSave[], replaceScopeKey?: string) =>
        request('offline:save-rooms', rooms, replaceScopeKey),
      touchRoom: (roomId: string) => request('offline:touch-room', roomId),
      upsertMessages: (roomId: string, messages: ChatMessage[], patch?: OfflineUpsertPatch) =>
        request('offline:upsert-messages', roomId, messages, patch),
      commitTranscript: (roomId: string, messages: ChatMessage[], opts: TranscriptCommitOptions) =>
        request('offline:commit-transcript', roomId, messages, opts),
      listBackfillRoomIds: (limit: number) => request('offline:list-backfill', limit),
      copyRoom: (roomId: string) => request('offline:copy-room', roomId),
    },
  };
}
