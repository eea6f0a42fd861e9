import type {
  HostMessageName,
  HostMessages,
  HostPushes,
  HostPushName,
  HostRequestName,
  HostRequests,
  LaunchConfig,
  PloveDesktop,
} from '../common/desktop';
import type { Connection } from './connection';

/**
 * The object through which pages reach the host. Each member passes on its own arguments only, so that a page may hand
 * it to a button as it is.
 */
export function ploveDesktop(connection: Connection, platform: string, launch: LaunchConfig): PloveDesktop {
  async function ask<K extends HostRequestName>(channel: K, ...args: Parameters<HostRequests[K]>) {
    try {
      return await connection.request<ReturnType<HostRequests[K]>>(channel, args);
    } catch (error) {
      // Pages cut off everything before the sentence.
      throw new Error(`Error invoking remote method '${channel}': ${error}`);
    }
  }
  const tell = <K extends HostMessageName>(channel: K, ...args: Parameters<HostMessages[K]>) =>
    connection.tell(channel, args);
  const on =
    <K extends HostPushName>(channel: K) =>
    (callback: (payload: HostPushes[K]) => void) =>
      connection.subscribe(channel, callback);

  return {
    platform,
    launch,
    bootstrap: () => ask('app:bootstrap'),
    auth: {
      signIn: () => ask('auth:sign-in'),
      signOut: () => ask('auth:sign-out'),
      onChange: on('auth:changed'),
      onError: on('auth:error'),
    },
    settings: { update: (patch) => ask('settings:update', patch), onChange: on('settings:changed') },
    onSessions: on('sessions:summary'),
    onConnection: on('connection:state'),
    onNavigate: on('navigate'),
    reportActivePath: (path) => tell('window:active-path', path),
    reportTabs: (tabs) => tell('window:tabs', tabs),
    find: {
      start: (text, options) => tell('find:start', { ...options, text }),
      stop: () => tell('find:stop'),
      onResult: on('find:result'),
    },
    worker: {
      status: () => ask('worker:status'),
      logs: () => ask('worker:logs'),
      checkTools: () => ask('worker:tools'),
      loginCursor: () => ask('worker:cursor-login'),
      onStatus: on('worker:status'),
      onLog: on('worker:log'),
    },
    updates: {
      ready: () => ask('update:ready'),
      install: () => ask('update:install'),
      check: () => ask('update:check'),
      onReady: on('update:ready'),
    },
    selectMenu: (action) => tell('menu:select', action),
    openExternal: (url) => ask('shell:open-external', url),
    openWindow: (path) => ask('window:open', path),
    closeWindow: () => tell('window:close'),
    isFullscreen: () => ask('window:fullscreen'),
    onFullscreen: on('window:fullscreen'),
    setTheme: (dark) => tell('window:theme', dark),
    onShortcut: on('shortcut'),
    onWindowFocus: on('window:focus'),
    offline: {
      listRooms: (scopeKey) => ask('offline:list-rooms', scopeKey),
      getRoom: (roomId) => ask('offline:get-room', roomId),
      getChat: (roomId, before) => ask('offline:get-chat', roomId, before),
      saveRooms: (rooms, replaceScopeKey) => ask('offline:save-rooms', rooms, replaceScopeKey),
      touchRoom: (roomId) => ask('offline:touch-room', roomId),
      upsertMessages: (roomId, messages, patch) => ask('offline:upsert-messages', roomId, messages, patch),
      commitTranscript: (roomId, messages, opts) => ask('offline:commit-transcript', roomId, messages, opts),
      listBackfillRoomIds: (limit) => ask('offline:list-backfill', limit),
    },
  };
}
