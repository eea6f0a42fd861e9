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
    settings: { update: (patch) => request('settings:update', patch), onChange: on('settings:changed') },
    onSessions: on('sessions:summary'),
    onConnection: on('connection:state'),
    onServerFailure: on('server:failure'),
    onNavigate: on('navigate'),
    reportActivePath: (path) => send('window:active-path', path),
    reportTabs: (tabs) => send('window:tabs', tabs),
    reportAtStake: (lost) => send('window:at-stake', lost),
    keepUnsent: (place, text) => send('unsent:keep', place, text),
    find: {
      start: (text, options) => send('find:start', { ...options, text }),
      stop: () => send('find:stop'),
      onResult: on('find:result'),
    },
    worker: {
      status: () => request('worker:status'),
      logs: () => request('worker:logs'),
      checkTools: () => request('worker:tools'),
      loginCursor: () => request('worker:cursor-login'),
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
    selectMenu: (action) => send('menu:select', action),
    openExternal: (url) => request('shell:open-external', url),
    openWindow: (path) => request('window:open', path),
    closeWindow: () => send('window:close'),
    isFullscreen: () => request('window:fullscreen'),
    onFullscreen: on('window:fullscreen'),
    setTheme: (dark) => send('window:theme', dark),
    onShortcut: on('shortcut'),
    onWindowFocus: on('window:focus'),
    offline: {
      listRooms: (scopeKey) => request('offline:list-rooms', scopeKey),
      getRoom: (roomId) => request('offline:get-room', roomId),
      getChat: (roomId, before) => request('offline:get-chat', roomId, before),
      saveRooms: (rooms, replaceScopeKey) => request('offline:save-rooms', rooms, replaceScopeKey),
      touchRoom: (roomId) => request('offline:touch-room', roomId),
      upsertMessages: (roomId, messages, patch) => request('offline:upsert-messages', roomId, messages, patch),
      commitTranscript: (roomId, messages, opts) => request('offline:commit-transcript', roomId, messages, opts),
      listBackfillRoomIds: (limit) => request('offline:list-backfill', limit),
      copyRoom: (roomId) => request('offline:copy-room', roomId),
    },
  };
}
