/**
 * Runs in every document of a window before the document's own scripts, and publishes `ploveDesktop` where our pages
 * are: in the top frame, on our own origin. Anywhere else it only takes the connection out of reach and
 * holds the browser's page menu back.
 */
import type { BridgeSetup } from '../common/bridge';
import { type LaunchConfig, ploveDesktop } from '../common/desktop';
import { restrainBrowser } from './browser-habits';
import { openConnection } from './connection';
import { offerEditMenu } from './edit-menu';
import { createFinder } from './find';
import { pickFolder } from './folder-dialog';
import { showMessage } from './message-box';
import { captureDialogKeys } from './modal';
import { watchWindow } from './window-state';

/** The shell wraps this script in a function that is called with the window's own data. */
declare const nuvraSetup: BridgeSetup;

const { connection: name, origin, platform, title } = nuvraSetup;
const scope = globalThis as unknown as Record<string, (text: string) => void>;
const transmit = scope[name];
delete scope[name];

/**
 * The window's start data. The address that the shell opens tells it which window this is and, after a crash, the page
 * where the person was; the page itself has no use for it.
 */
function resumedLaunch(launch: LaunchConfig): LaunchConfig {
  const query = new URLSearchParams(location.search);
  if (!query.has('window')) return launch;
  history.replaceState(null, '', location.pathname);
  return { ...launch, initialPath: query.get('path') ?? launch.initialPath };
}

if (transmit && window === window.top && location.origin === origin) {
  const launch = resumedLaunch(nuvraSetup.launch);
  const connection = openConnection(transmit);
  const finder = createFinder();
  Object.defineProperty(scope, name, { value: connection.receive });
  Object.defineProperty(scope, 'ploveDesktop', { value: ploveDesktop(connection, platform, launch), enumerable: true });

  connection.serve({
    find: finder.find,
    'stop-find': finder.stop,
    'show-message': showMessage,
    'pick-folder': (dialog, start) =>
      pickFolder((channel, ...args) => connection.request(channel, args), dialog, start),
  });
  // First, so that an open menu gets the keys before a dialog does.
  if (!launch.isDev) offerEditMenu(platform === 'darwin', () => connection.send({ type: 'paste' }));
  captureDialogKeys();
  restrainBrowser({ isDev: launch.isDev, isMac: platform === 'darwin' }, (url) =>
    connection.send({ type: 'leave', url }),
  );
  watchWindow((state) => connection.send({ type: 'window', ...state }));
  document.addEventListener('DOMContentLoaded', () => {
    document.title ||= title;
  });
} else if (!nuvraSetup.launch.isDev) {
  window.addEventListener('contextmenu', (event) => event.preventDefault());
}
