/** What the window's user menu offers of the host: each entry is carried out by the host, not by the page. */
export type HostMenuAction = 'new-window' | 'reload-window' | 'check-for-updates' | 'agent-cli-setup' | 'quit';

export interface HostMenuItem {
  action: HostMenuAction;
  label: string;
  accelerator?: string;
}

export const HOST_MENU: readonly HostMenuItem[] = [
  { action: 'new-window', label: 'New Window', accelerator: 'CmdOrCtrl+Shift+N' },
  { action: 'reload-window', label: 'Reload Window', accelerator: 'CmdOrCtrl+Shift+R' },
  { action: 'check-for-updates', label: 'Check for Updates…' },
  { action: 'agent-cli-setup', label: 'Agent CLI setup' },
  { action: 'quit', label: 'Quit Nuvra' },
];
