import { existsSync, readFileSync, realpathSync } from 'node:fs';
import { dirname, join, resolve } from 'node:path';
import { fileURLToPath } from 'node:url';
import { settingsAsArguments } from './start-settings';
import { userDataFolder } from './worker/config-dir';
import { nodeProgram } from './worker/node-program';

export const APP_ID = 'app.nuvra.desktop';
export const URL_SCHEME = 'nuvra';

const DEFAULT_SERVER_URL = 'http://127.0.0.1:4774';

export interface Addresses {
  serverUrl: string;
  webUrl: string;
  /** Where others reach the server that runs on this computer. Only links name it: from here it may lead nowhere. */
  linkUrl?: string;
}

/** The server that the application has started or found. */
export interface LaunchedServer {
  url?: string;
  webUrl?: string;
}

/** Where this application runs and whom it talks to; fixed from its start to its end. */
export interface HostConfig extends Addresses {
  version: string;
  /** It was started by `npm run dev`. */
  isDev: boolean;
  /** Its server was started along with it. */
  isOwnServer?: boolean;
  /** It runs from a clone of its sources, which no update may replace. */
  isClone: boolean;
  /** The application's folder: package.json, the builds in dist/, pictures in resources/. */
  appFolder: string;
  userData: string;
  /** The folder of the update feed; empty switches updates off. */
  updateUrl: string;
  /** The command line that starts the application again, with the settings that it has now. */
  relaunch: string[];
}

/** The folder of the build that runs. */
export const BUILD = resolve(dirname(fileURLToPath(import.meta.url)), '..');

/** Whether another start has made a newer one beside it. */
export function hasNewerBuild({ appFolder, isDev }: Pick<HostConfig, 'appFolder' | 'isDev'>): boolean {
  const newest = join(appFolder, 'dist/newest');
  return !isDev && existsSync(newest) && realpathSync(newest) !== BUILD;
}

export const hasUpdates = ({ updateUrl, isDev, isClone }: Pick<HostConfig, 'updateUrl' | 'isDev' | 'isClone'>) =>
  updateUrl !== '' && !isDev && !isClone;

/** An address from the environment without white space around it and without slashes at its end. */
function origin(value: string | undefined, fallback: string): string {
  return (value?.trim() || fallback).replace(/\/+$/, '');
}

/** What follows the server's address in the links that people get from colleagues, and give in its place. */
const OF_A_LINK = /(?<!\/)\/(org-invite|invite|download|room)([/?].*)?$/;

/** Whom the application talks to, unless the environment names another server than the one that was `launched`. */
export function addresses(env: NodeJS.ProcessEnv, launched: LaunchedServer = {}): Addresses {
  const serverUrl = origin(env.PLOVE_SERVER_URL, launched.url ?? DEFAULT_SERVER_URL).replace(OF_A_LINK, '');
  if (!/^https?:/.test(serverUrl) || !URL.canParse(serverUrl)) {
    throw new Error(`The server’s address “${serverUrl}” is no web address. Begin it with http:// or https://.`);
  }
  const linkUrl = env.PLOVE_WEB_URL?.trim() ? undefined : launched.webUrl;
  return { serverUrl, webUrl: origin(env.PLOVE_WEB_URL, serverUrl), linkUrl };
}

/** `launcher` is the script that links and the login item start. */
export function readHostConfig(
  env: NodeJS.ProcessEnv,
  appFolder: string,
  launcher: string,
): Omit<HostConfig, keyof Addresses> {
  const manifest = JSON.parse(readFileSync(join(appFolder, 'package.json'), 'utf8')) as {
    version: string;
    updateUrl?: string;
  };
  return {
    version: manifest.version,
    isDev: env.NUVRA_DEV === '1',
    isClone: existsSync(join(appFolder, '.git')),
    appFolder,
    userData: userDataFolder(env),
    updateUrl: origin(env.NUVRA_UPDATE_URL, manifest.updateUrl ?? ''),
    relaunch: [nodeProgram(), launcher, ...settingsAsArguments(env)],
  };
}
