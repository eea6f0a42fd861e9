import { join } from 'node:path';
import { APP_NAME } from '../common/app-name';
import { hasDisplay } from '../platform/chromium/browser';
import { createShell } from '../platform/chromium/shell';
import { showInSystemWindow } from '../platform/system-window.mjs';
import { broadcastTo } from './broadcast';
import {
  type Addresses,
  APP_ID,
  addresses,
  BUILD,
  type LaunchedServer,
  readHostConfig,
  URL_SCHEME,
} from './host-config';
import { rememberServer, resumeLastServer } from './last-server';
import { settingsFromArguments } from './start-settings';
import { userFiles } from './user-files';
import { trustSystem } from './worker/certificates';
import { userDataFolder } from './worker/config-dir';

interface LocalServer {
  /** Known once the server holds its port. What is sent there waits until it is `ready`. */
  address: Promise<LaunchedServer>;
  /** Both fail, with the server's reason, when it can't start. */
  ready: Promise<void>;
  stop(): Promise<unknown>;
}

/** What the script that runs the host gives it. */
interface Launch {
  /** The path of that script. */
  launcher: string;
  /** The folder with package.json and `resources`. */
  appFolder: string;
  /** `onFailure` hears why the server can't start again after it broke down, and "" once it has. */
  startServer(onFailure: (reason: string) => void): LocalServer;
}

/**
 * Runs the application, and ends the process when it quits or can't start. Answers, once it is open, whether it goes on
 * when the terminal is closed in which it was started.
 */
export async function runHost({ launcher, appFolder, startServer }: Launch): Promise<boolean> {
  process.on('uncaughtException', (error) => console.error('[main] uncaught', error));
  process.on('unhandledRejection', (reason) => console.error('[main] unhandled rejection', reason));
  const env = Object.assign(process.env, settingsFromArguments(process.argv.slice(2)));
  let quit = (): void => process.exit();
  /** Started from the menu entry, nobody reads the terminal. */
  const reportWithoutBrowser = async (reason: string) => showInSystemWindow('Nuvra couldn’t start', reason);
  let reportFailure = reportWithoutBrowser;
  try {
    const files = userFiles(userDataFolder(env));
    // The server of `npm run dev` is no choice of the person's.
    const choosesServer = env.NUVRA_DEV !== '1';
    if (choosesServer) resumeLastServer(env, files);
    const config = readHostConfig(env, appFolder, launcher);
    const { userData, relaunch, updateUrl } = config;
    const devServer = config.isDev ? env.NUVRA_DEV_SERVER : undefined;
    const named = env.PLOVE_SERVER_URL?.trim() || devServer ? addresses(env, { url: devServer }) : null;
    let localServer: LocalServer | undefined;
    let serverFailure = '';
    let setAddresses = (_found: Addresses) => {};
    const server = new Promise<Addresses>((resolve) => {
      setAddresses = resolve;
    });
    const shell = createShell({
      name: APP_NAME,
      appId: APP_ID,
      scheme: URL_SCHEME,
      userData,
      // While somebody works on them, a page that loads again is the newest.
      pages: config.isDev ? join(appFolder, 'dist/newest/pages') : join(BUILD, 'pages'),
      bridge: join(BUILD, 'bridge/bridge.js'),
      serverOrigin: server.then(({ serverUrl }) => new URL(serverUrl).origin),
      webOrigin: server.then(({ webUrl, linkUrl = webUrl }) => (URL.canParse(linkUrl) ? new URL(linkUrl).origin : '')),
      relaunch,
      icon: join(appFolder, 'resources/icon.png'),
      isDev: config.isDev,
      beforeExit: () => localServer?.stop(),
    });
    if (!(await shell.requestLock())) {
      console.log('• Nuvra runs already, and its window comes to the front.');
      process.exit();
    }
    if (choosesServer) rememberServer(env, files);
    quit = shell.quit;
    let outlivesTerminal = false;
    for (const signal of ['SIGINT', 'SIGTERM'] as const) process.on(signal, shell.quit);
    process.on('SIGHUP', () => outlivesTerminal || shell.quit());

    // The browser takes longest, so it starts first; the server and the host's own code load beside it.
    await shell.launch();
    if (named?.serverUrl.startsWith('https:')) trustSystem();
    if (!named) {
      localServer = startServer((reason) => {
        serverFailure = reason;
        broadcastTo(shell)('server:failure', reason);
      });
    }
    reportFailure = async (reason) => {
      // The page needs an address, but gets no token to send there.
      setAddresses(addresses({}));
      const { showStartFailure } = await import('./start-failure');
      await showStartFailure(shell, config, reason);
    };
    const [launched, { start }, { createUpdateFacility }] = await Promise.all([
      // Never guessed from the last start: another program may hold that port now, and would get the token.
      localServer?.address,
      import('./start'),
      import('../platform/update'),
    ]);
    const found = named ?? addresses(env, launched);
    setAddresses(found);
    await shell.prepare();
    // While the browser still starts, so that the first window's page has nothing to wait for.
    start({
      config: { ...config, ...found, isOwnServer: !named },
      shell,
      updateFacility: createUpdateFacility({ feedUrl: updateUrl, appFolder, relaunch }),
      argv: process.argv,
      serverReady: localServer?.ready,
      serverFailure: () => serverFailure,
    });
    await shell.start();
    reportFailure = async (detail) => {
      await shell.showMessage({ kind: 'warning', message: 'Nuvra couldn’t start', detail, buttons: ['Quit'] });
    };
    await localServer?.ready;
    // Without a display nobody could quit it then, and Windows ends it in any case.
    outlivesTerminal = hasDisplay() && !config.isDev && process.platform !== 'win32';
    return outlivesTerminal;
  } catch (error) {
    const reason = (error as Error).message;
    console.error(`Nuvra could not start. ${reason}`);
    process.exitCode = 1;
    // Maybe the browser is what failed.
    if (hasDisplay()) await reportFailure(reason).catch(() => reportWithoutBrowser(reason));
    quit();
    return false;
  }
}
