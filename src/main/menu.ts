import type { HostMenuAction } from '../common/host-menu';
import type { DesktopShell, ShellWindow } from '../platform/shell';
import type { Windows } from './windows';

const AGENT_CLI_DOCS = 'https://cursor.com/docs/cli/overview';

export type SelectMenu = (from: ShellWindow, action: HostMenuAction) => void;

/** Carries out the entries of the window's user menu that are the host's. */
export function hostMenu(options: {
  shell: Pick<DesktopShell, 'openExternal' | 'quit'>;
  windows: Pick<Windows, 'createAppWindow' | 'afterAsking'>;
  checkForUpdates(): Promise<void>;
}): SelectMenu {
  const { shell, windows, checkForUpdates } = options;
  const actions: Record<HostMenuAction, (from: ShellWindow) => unknown> = {
    'new-window': () => windows.createAppWindow(),
    'reload-window': (from) => windows.afterAsking('Reload', [from], () => from.reload()),
    'check-for-updates': checkForUpdates,
    'agent-cli-setup': () => shell.openExternal(AGENT_CLI_DOCS),
    quit: () => shell.quit(),
  };
  return (from, action) => {
    if (Object.hasOwn(actions, action)) actions[action](from);
  };
}
