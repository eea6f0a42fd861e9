import type { AnswerNewVersion } from '../platform/instance-lock';
import type { DesktopShell } from '../platform/shell';
import { addresses, type HostConfig } from './host-config';
import { OWN_SERVER } from './last-server';
import { startAfterExit } from './start-after-exit';
import { settingsFromArguments } from './start-settings';
import type { Windows } from './windows';

/** Restarts that the person is asked about because another start wants something that this one isn't. */
export function createRestarts(options: {
  config: HostConfig;
  shell: Pick<DesktopShell, 'showMessage' | 'quit' | 'windows'>;
  windows: Pick<Windows, 'focusPrimary' | 'lostByEnding'>;
}) {
  const { config, shell, windows } = options;
  let asking = false;

  /** False also while another such question is open. */
  async function askToRestart(message: string, detail: string, stay: string): Promise<boolean> {
    windows.focusPrimary();
    if (asking) return false;
    asking = true;
    const whole = `${detail} ${windows.lostByEnding(shell.windows())}`.trim();
    const choice = await shell.showMessage({ kind: 'info', message, detail: whole, buttons: ['Restart', stay] });
    asking = false;
    return choice === 0;
  }

  function isCurrent(serverUrl: string): boolean {
    if (serverUrl === OWN_SERVER) return config.isOwnServer === true;
    return addresses({ PLOVE_SERVER_URL: serverUrl }).serverUrl === config.serverUrl;
  }

  function changeServer(serverUrl: string): void {
    // The last of two equal arguments counts.
    startAfterExit([...config.relaunch, `--server-url=${serverUrl}`, '--web-url=']);
    shell.quit();
  }

  return {
    changeServer,

    /** Another start found a newer version in the application's folder, and leaves it alone while this one runs. */
    async offerNewVersion(answer: AnswerNewVersion): Promise<void> {
      const detail = 'Nuvra closes, gets it ready and opens again. Agents at work on this computer are stopped.';
      const agreed = await askToRestart('There is a new version of Nuvra.', detail, 'Later');
      const isAwaited = answer(agreed);
      if (!agreed) return;
      if (!isAwaited) startAfterExit(config.relaunch);
      shell.quit();
    },

    /** Another start without a link: it may name another server. */
    async secondStart(argv: string[]): Promise<void> {
      const serverUrl = settingsFromArguments(argv.slice(2)).PLOVE_SERVER_URL;
      try {
        if (!serverUrl || isCurrent(serverUrl)) return windows.focusPrimary();
      } catch {
        return windows.focusPrimary();
      }
      const name = serverUrl === OWN_SERVER ? 'this computer’s own server' : new URL(serverUrl).host;
      const detail = 'Nuvra closes and opens again there. Agents at work on this computer are stopped.';
      if (await askToRestart(`Use ${name}?`, detail, 'Stay')) changeServer(serverUrl);
    },
  };
}
