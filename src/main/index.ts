import { dirname, join, resolve } from 'node:path';
import { fileURLToPath } from 'node:url';
import { APP_NAME } from '../common/app-name';
import { createShell } from '../platform/chromium/shell';
import { createUpdateFacility } from '../platform/update';
import { type Addresses, APP_ID, addresses, readHostConfig, URL_SCHEME } from './host-config';
import { start } from './start';

process.on('uncaughtException', (error) => console.error('[main] uncaught', error));
process.on('unhandledRejection', (reason) => console.error('[main] unhandled rejection', reason));

const entry = fileURLToPath(import.meta.url);

/** The launcher starts the server beside this process and sends its address as soon as it answers. */
function findServer(): Promise<Addresses> {
  if (process.env.PLOVE_SERVER_URL?.trim() || !process.connected) return Promise.resolve(addresses(process.env));
  return new Promise((found) => process.once('message', (url: string) => found(addresses(process.env, url))));
}

async function run(): Promise<void> {
  const config = readHostConfig(process.env, resolve(dirname(entry), '../..'), entry);
  const { appFolder, userData, relaunch, updateUrl } = config;
  const server = findServer();
  const shell = createShell({
    name: APP_NAME,
    appId: APP_ID,
    scheme: URL_SCHEME,
    userData,
    pages: join(appFolder, 'dist/pages'),
    bridge: join(appFolder, 'dist/bridge/bridge.js'),
    serverOrigin: server.then(({ serverUrl }) => new URL(serverUrl).origin),
    webOrigin: server.then(({ webUrl }) => (URL.canParse(webUrl) ? new URL(webUrl).origin : '')),
    relaunch,
    icon: join(appFolder, 'resources/icon.png'),
  });
  if (!(await shell.requestLock())) process.exit();
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) process.on(signal, shell.quit);
  process.on('disconnect', shell.quit);
  await shell.start();
  start({
    config: { ...config, ...(await server) },
    shell,
    updateFacility: createUpdateFacility({ feedUrl: updateUrl, appFolder, relaunch }),
    argv: process.argv,
  });
}

run().catch((error: Error) => {
  console.error(`Nuvra could not start. ${error.message}`);
  process.exit(1);
});
