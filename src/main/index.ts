import { dirname, join, resolve } from 'node:path';
import { fileURLToPath } from 'node:url';
import { createShell } from '../platform/chromium/shell';
import { createUpdateFacility } from '../platform/update';
import { APP_ID, APP_NAME, readHostConfig, URL_SCHEME } from './host-config';
import { start } from './start';

process.on('uncaughtException', (error) => console.error('[main] uncaught', error));
process.on('unhandledRejection', (reason) => console.error('[main] unhandled rejection', reason));

const entry = fileURLToPath(import.meta.url);
const config = readHostConfig(process.env, resolve(dirname(entry), '../..'), entry);
const { appFolder, userData, relaunch, version, serverUrl, updateUrl } = config;

const shell = createShell({
  name: APP_NAME,
  appId: APP_ID,
  scheme: URL_SCHEME,
  version,
  userData,
  pages: join(appFolder, 'dist/pages'),
  bridge: join(appFolder, 'dist/bridge/bridge.js'),
  serverOrigin: new URL(serverUrl).origin,
  relaunch,
  icon: join(appFolder, 'resources/icon.png'),
});

if (await shell.requestLock()) {
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) process.on(signal, () => shell.quit());
  const updateFacility = createUpdateFacility({ feedUrl: updateUrl, appFolder, relaunch });
  try {
    await start({ config, shell, updateFacility, argv: process.argv });
  } catch (error) {
    console.error('[main] Nuvra could not start.', error);
    process.exit(1);
  }
} else {
  process.exit();
}
