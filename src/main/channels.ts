import { isAppPath } from '../common/app-path';
import type { DesktopSettings } from '../common/desktop';
import type { DesktopShell, MessageHandlers, RequestHandlers } from '../platform/shell';
import type { Auth } from './auth';
import type { Hub } from './hub';
import type { LocalWorker } from './local-worker';
import type { SelectMenu } from './menu';
import type { OfflineCache } from './offline/cache';
import type { CopyRoom } from './offline/copy-room';
import { offlineHandlers } from './offline/handlers';
import type { Restarts } from './restarts';
import type { Settings } from './settings';
import type { SignIn } from './sign-in';
import type { UnsentTexts } from './unsent-texts';
import type { Updates } from './updates';
import type { Windows } from './windows';

const OUTSIDE_PROTOCOLS = ['http:', 'https:', 'mailto:'];

export interface Services {
  shell: DesktopShell;
  settings: Settings;
  /** Asks the person first where agents would end. Answers what holds then. */
  changeSettings(patch: Partial<DesktopSettings>): Promise<DesktopSettings>;
  auth: Auth;
  signIn: SignIn;
  windows: Windows;
  localWorker: LocalWorker;
  hub: Hub;
  updates: Updates;
  offline: OfflineCache;
  copyRoom: CopyRoom;
  unsent: UnsentTexts;
  isServerStarting(): boolean;
  serverFailure(): string;
  selectMenu: SelectMenu;
  restarts: Restarts;
}

/** Answers everything that pages ask of the host. */
export function registerIpc(services: Services): void {
  const { shell, settings, auth, signIn, windows, localWorker, hub, updates, unsent } = services;

  const requests: RequestHandlers = {
    ...offlineHandlers(services.offline, auth),
    'offline:copy-room': (_, roomId) => services.copyRoom(roomId),
    'app:bootstrap': (from) => {
      signIn.pageReady(from);
      windows.rememberAtStake(from, '');
      return {
        auth: auth.getAuth(),
        settings: settings.getSettings(),
        worker: localWorker.getWorkerStatus(),
        sessions: hub.getSessionSummaries(),
        connection: hub.getConnectionState(),
        unsent: unsent.leftIn(
          from.id,
          shell.windows().map(({ id }) => id),
        ),
        isServerStarting: services.isServerStarting(),
        serverFailure: services.serverFailure(),
      };
    },
    'auth:sign-in': signIn.beginSignIn,
    'auth:sign-out': signIn.signOut,
    'server:use-own': () => services.restarts.useOwnServer(auth.getAuth() !== null),
    'settings:update': (_, patch) => services.changeSettings(patch),
    'worker:status': localWorker.getWorkerStatus,
    'worker:logs': localWorker.getWorkerLogs,
    'worker:tools': localWorker.checkAgentTools,
    'worker:cursor-login': localWorker.loginToCursor,
    'update:ready': updates.readyUpdate,
    'update:install': () =>
      updates.readyUpdate()?.mode === 'install'
        ? services.restarts.intoUpdate(updates.installUpdate)
        : updates.installUpdate(),
    'update:check': updates.checkForUpdatesInteractive,
    'shell:open-external': async (_, address) => {
      const url = URL.canParse(address) ? new URL(address) : null;
      if (url && OUTSIDE_PROTOCOLS.includes(url.protocol)) await shell.openExternal(url.href);
    },
    'window:open': (_, path) => {
      windows.createAppWindow({ primary: false, initialPath: isAppPath(path) ? path : undefined });
    },
    'window:fullscreen': (from) => from.fullscreen,
  };

  // Where the person is, each window knows by itself.
  const messages: Omit<MessageHandlers, 'window:active-path'> = {
    'window:tabs': windows.rememberWindowTabs,
    'window:at-stake': windows.rememberAtStake,
    'unsent:keep': (from, place, text) => unsent.keep(from.id, place, text),
    'window:close': (from) => from.close(),
    'window:theme': (from, dark) => windows.setWindowTheme(from, Boolean(dark)),
    'find:start': (from, search) => {
      const text = String(search?.text ?? '');
      if (!text) {
        from.stopFind();
        return;
      }
      from
        .find(text, {
          forward: search.forward !== false,
          findNext: Boolean(search.findNext),
          isRecount: Boolean(search.isRecount),
        })
        .then((result) => from.push('find:result', result))
        .catch((error) => console.error('[find]', error));
    },
    'find:stop': (from) => from.stopFind(),
    'menu:select': services.selectMenu,
    'worker:wake': () => localWorker.wake(),
  };

  shell.handle(requests, messages);
}
