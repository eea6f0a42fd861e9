import { join } from 'node:path';
import type { DesktopSettings, WorkerStatus } from '../common/desktop';
import type { DesktopShell, MenuItem } from '../platform/shell';
import type { Auth } from './auth';
import type { Hub } from './hub';
import type { LocalWorker } from './local-worker';
import type { Settings } from './settings';
import type { Windows } from './windows';

const MAX_SESSIONS = 8;
const SEPARATOR: MenuItem = { separator: true };

const plural = (count: number) => (count === 1 ? '' : 's');

/** The worker's state in one line. */
export function workerLine({ state, activeRuns }: WorkerStatus): string {
  const running = activeRuns.length;
  if (state === 'connected') return running ? `${running} local agent${plural(running)} running` : 'Local agents ready';
  if (state === 'error') return 'Local agents offline';
  if (state === 'off') return 'Local agents off';
  return 'Local agents reconnecting…';
}

/** The tray icon and the login item: the application's face while no window is open. */
export function createTray(options: {
  resources: string;
  shell: Pick<DesktopShell, 'setTray' | 'setLoginItem' | 'quit'>;
  auth: Auth;
  settings: Pick<Settings, 'getSettings'>;
  changeSettings(patch: Partial<DesktopSettings>): Promise<unknown>;
  localWorker: LocalWorker;
  hub: Hub;
  windows: Pick<Windows, 'openPage' | 'focusPrimary'>;
}) {
  const { resources, shell, auth, settings, changeSettings, localWorker, hub, windows } = options;
  const icon = join(resources, process.platform === 'darwin' ? 'trayTemplate.png' : 'tray-win.png');
  /** Whether the system took the icon that was last handed to it. */
  let shown = Promise.resolve(false);

  function sessionItems(): MenuItem[] {
    const busy = hub.getSessionSummaries().filter((session) => session.workingAgents || session.pendingApprovals);
    if (busy.length === 0) return [];
    return [
      SEPARATOR,
      { label: 'Active sessions', enabled: false },
      ...busy.slice(0, MAX_SESSIONS).map(({ id, name, workingAgents, pendingApprovals }) => ({
        label: `${name} — ${pendingApprovals ? 'needs approval' : `${workingAgents} working`}`,
        onSelect: () => windows.openPage(`/room/${encodeURIComponent(id)}`),
      })),
    ];
  }

  function signedInItems(): MenuItem[] {
    const waiting = hub.pendingApprovalCount();
    const { localAgentsEnabled } = settings.getSettings();
    return [
      { label: 'New Session', onSelect: () => windows.openPage('/dashboard?compose=1') },
      SEPARATOR,
      { label: workerLine(localWorker.getWorkerStatus()), enabled: false },
      ...(waiting ? [{ label: `${waiting} approval${plural(waiting)} waiting`, enabled: false }] : []),
      ...sessionItems(),
      SEPARATOR,
      {
        label: localAgentsEnabled ? 'Pause Local Agents' : 'Resume Local Agents',
        onSelect: () => {
          changeSettings({ localAgentsEnabled: !localAgentsEnabled }).catch((error: Error) =>
            console.error('[tray]', error.message),
          );
        },
      },
      { label: 'Preferences…', onSelect: () => windows.openPage('/preferences') },
    ];
  }

  function buildMenu(): MenuItem[] {
    return [
      { label: 'Open Nuvra', onSelect: windows.focusPrimary },
      ...(auth.getAuth() ? signedInItems() : []),
      SEPARATOR,
      { label: 'Quit Nuvra', onSelect: () => shell.quit() },
    ];
  }

  function refreshTray(): void {
    if (!settings.getSettings().runInBackground) return;
    const waiting = hub.pendingApprovalCount();
    const tooltip = `Nuvra — ${workerLine(localWorker.getWorkerStatus())}${waiting ? ` · ${waiting} waiting` : ''}`;
    const onClick = process.platform === 'darwin' ? undefined : windows.focusPrimary;
    shown = shell.setTray({ icon, tooltip, menu: buildMenu(), onClick }).catch(() => false);
  }

  return {
    buildMenu,

    /** Whether the person can see the icon. */
    isShown: () => shown,

    /** Applies the settings for starting at login and for running without a window. */
    applyBackgroundSettings(): void {
      const { openAtLogin, runInBackground } = settings.getSettings();
      shell.setLoginItem(openAtLogin).catch((error: Error) => console.error('[login item]', error.message));
      if (runInBackground) refreshTray();
      else shown = shell.setTray(null).then(() => false);
    },

    /** Keeps the icon current with the rooms and the worker. */
    watchTrayInputs(): void {
      hub.onHubChange(refreshTray);
      localWorker.onWorkerStatus(refreshTray);
    },
  };
}
