import { spawnSync } from 'node:child_process';
import { resolve } from 'node:path';
import type { UpdateReadyState } from '../common/desktop';
import type { DesktopShell, MessageBox } from '../platform/shell';
import type { UpdateFacility } from '../platform/update';
import type { Broadcast } from './broadcast';
import { type HostConfig, hasUpdates } from './host-config';

const CHECK_EVERY_MS = 4 * 60 * 60_000;
const RESTART_TIMEOUT_MS = 12_000;

/** Whether the first version is newer than the second. */
export function isNewer(version: string, than: string): boolean {
  const [release = '', suffix = ''] = version.split(/-(.*)/);
  const [otherRelease = '', otherSuffix = ''] = than.split(/-(.*)/);
  const order = release.localeCompare(otherRelease, 'en', { numeric: true });
  if (order !== 0) return order > 0;
  // A version with a suffix ("2.0.0-beta.1") comes before the one without.
  if (!suffix || !otherSuffix) return !suffix && otherSuffix !== '';
  return suffix.localeCompare(otherSuffix, 'en', { numeric: true }) > 0;
}

/** Whether this build may replace itself: everywhere but in a macOS application without a signing team. */
function canInstallInPlace(): boolean {
  if (process.platform !== 'darwin') return true;
  const bundle = resolve(process.execPath, '../../..');
  const { stdout, stderr } = spawnSync('codesign', ['-dv', '--verbose=2', bundle], { encoding: 'utf8' });
  const team = /TeamIdentifier=(\S+)/.exec(`${stdout}\n${stderr}`)?.[1];
  return team !== undefined && team !== 'not';
}

function downloadUrl({ updateUrl, webUrl }: Pick<HostConfig, 'updateUrl' | 'webUrl'>): string {
  const arch = process.arch === 'arm64' ? 'arm64' : 'x64';
  if (process.platform === 'darwin') return `${updateUrl}/Nuvra-mac-${arch}.dmg`;
  if (process.platform === 'win32') return `${updateUrl}/Nuvra-Setup-${arch}.exe`;
  return `${webUrl}/download`;
}

const BY_HAND =
  process.platform === 'darwin'
    ? 'Download the new version and drag it into Applications'
    : 'Download and install the new version';

const messageOf = (error: unknown) => (error instanceof Error ? error.message : String(error));

export type Updates = ReturnType<typeof createUpdates>;

/** Looks for newer versions, loads them beside the running one and offers the restart into them. */
export function createUpdates(options: {
  config: Pick<HostConfig, 'updateUrl' | 'webUrl' | 'version' | 'isDev' | 'isClone'>;
  shell: Pick<DesktopShell, 'openExternal' | 'showMessage' | 'quit'>;
  broadcast: Broadcast;
  facility: UpdateFacility;
  inPlace?: boolean;
}) {
  const { config, shell, broadcast, facility } = options;
  const updatesEnabled = hasUpdates(config);
  let inPlace = options.inPlace;
  let state: UpdateReadyState | null = null;
  let installing = false;

  function setState(next: UpdateReadyState): void {
    state = next;
    broadcast('update:ready', next);
  }

  /** The newer version that the feed has, and for a build that can't replace itself the news of it. */
  async function findNewer(): Promise<string | null> {
    const found = await facility.check();
    if (!found || !isNewer(found.version, config.version)) return null;
    inPlace ??= canInstallInPlace();
    if (!inPlace) setState({ version: found.version, mode: 'download' });
    return found.version;
  }

  async function download(version: string): Promise<void> {
    if (!inPlace || state?.version === version) return;
    await facility.download();
    setState({ version, mode: 'install' });
  }

  async function checkInBackground(): Promise<void> {
    try {
      const version = await findNewer();
      if (version) await download(version);
    } catch (error) {
      console.error('[updater]', messageOf(error));
    }
  }

  const say = (box: Omit<MessageBox, 'buttons'>) => shell.showMessage({ ...box, buttons: ['OK'] });

  async function offerDownload(message: string, detail: string): Promise<void> {
    const answer = await shell.showMessage({ kind: 'info', message, detail, buttons: ['Download', 'Later'] });
    if (answer === 0) await shell.openExternal(downloadUrl(config));
  }

  return {
    initAutoUpdates(): void {
      if (!updatesEnabled) return;
      void checkInBackground();
      setInterval(checkInBackground, CHECK_EVERY_MS).unref();
    },

    readyUpdate: () => state,

    async installUpdate(): Promise<void> {
      if (!state) return;
      if (state.mode === 'download') {
        await shell.openExternal(downloadUrl(config));
        return;
      }
      if (installing) return;
      installing = true;
      const giveUp = (message: string, detail: string) => {
        clearTimeout(watchdog);
        installing = false;
        void offerDownload(message, detail);
      };
      const watchdog = setTimeout(
        giveUp,
        RESTART_TIMEOUT_MS,
        "Nuvra didn't restart into the update.",
        `${BY_HAND} to finish updating.`,
      );
      watchdog.unref();
      try {
        await facility.installOnExit({ restart: true });
        shell.quit();
      } catch (error) {
        console.error('[updater]', messageOf(error));
        giveUp("Nuvra couldn't install the update.", `${messageOf(error)}\n\n${BY_HAND} instead.`);
      }
    },

    /** The last thing at quit: a version that was downloaded meanwhile takes the place of this one. */
    async installAtQuit(): Promise<void> {
      if (state?.mode === 'install' && !installing) await facility.installOnExit({ restart: false });
    },

    async checkForUpdatesInteractive(): Promise<void> {
      const running = `Nuvra ${config.version}`;
      if (!updatesEnabled) {
        await say({ kind: 'info', message: "Updates aren't enabled for this build.", detail: running });
        return;
      }
      let latest: string | null;
      try {
        latest = await findNewer();
      } catch (error) {
        await say({ kind: 'warning', message: "Couldn't check for updates.", detail: messageOf(error) });
        return;
      }
      if (!latest) {
        await say({ kind: 'info', message: "You're up to date.", detail: running });
      } else if (!inPlace) {
        const advice = 'Download it and drag Nuvra into Applications to replace this version.';
        await offerDownload(`Nuvra ${latest} is available.`, advice);
      } else {
        download(latest).catch((error) => console.error('[updater]', messageOf(error)));
        const detail = "You'll be asked to restart when it's ready.";
        await say({ kind: 'info', message: `Nuvra ${latest} is downloading.`, detail });
      }
    },
  };
}
