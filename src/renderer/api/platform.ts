import type { PloveDesktop } from '../../common/desktop';

declare global {
  interface Window {
    ploveDesktop: PloveDesktop;
  }
}

/** The bridge to the host, published before any script of the page runs. */
export const desktop: PloveDesktop = window.ploveDesktop;

export const IS_MAC = desktop.platform === 'darwin';
/** What stands before the key in shortcut hints. */
export const MOD_KEY = IS_MAC ? '⌘' : 'Ctrl+';
/** For pages that open on this computer. */
export const WEB_URL = desktop.launch.webUrl;
const LINK_URL = desktop.launch.linkUrl ?? WEB_URL;

const serverUrl = desktop.launch.serverUrl.replace(/\/+$/, '');
const API_BASE = `${serverUrl}/api`;

export type OfflineStore = PloveDesktop['offline'];

export const platformConfig = {
  shell: 'desktop',
  apiBase: API_BASE,
  socketUrl: serverUrl,
  /** For links that others get. */
  publicWebOrigin: () => LINK_URL,
  openExternal: (url: string) => void desktop.openExternal(url),
  offline: desktop.offline as OfflineStore,
} as const;

export const apiUrl = (path: string) => API_BASE + path;
