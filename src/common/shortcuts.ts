/** The window's shortcuts, in the order in which a key press is compared: the first that fits wins. */
export interface Shortcut {
  action: string;
  label: string;
  /** Modifiers and one key joined by "+"; "CmdOrCtrl" is Cmd on macOS and Ctrl elsewhere. */
  accelerator: string;
}

const tabDigits = [1, 2, 3, 4, 5, 6, 7, 8, 9];

export const SHORTCUTS: readonly Shortcut[] = [
  { action: 'new-session', label: 'New Session', accelerator: 'CmdOrCtrl+N' },
  { action: 'new-tab', label: 'New Window', accelerator: 'CmdOrCtrl+T' },
  { action: 'new-window', label: 'New Window', accelerator: 'CmdOrCtrl+Shift+N' },
  { action: 'close-tab', label: 'Close Tab', accelerator: 'CmdOrCtrl+W' },
  { action: 'reopen-tab', label: 'Reopen Closed Tab', accelerator: 'CmdOrCtrl+Shift+T' },
  { action: 'next-tab', label: 'Next Tab', accelerator: 'Ctrl+Tab' },
  { action: 'prev-tab', label: 'Previous Tab', accelerator: 'Ctrl+Shift+Tab' },
  { action: 'go-back', label: 'Back', accelerator: 'CmdOrCtrl+[' },
  { action: 'go-forward', label: 'Forward', accelerator: 'CmdOrCtrl+]' },
  { action: 'reload-tab', label: 'Reload Tab', accelerator: 'CmdOrCtrl+R' },
  { action: 'command-palette', label: 'Go to…', accelerator: 'CmdOrCtrl+K' },
  { action: 'toggle-sidebar', label: 'Toggle Sidebar', accelerator: 'CmdOrCtrl+B' },
  { action: 'open-settings', label: 'Preferences…', accelerator: 'CmdOrCtrl+,' },
  { action: 'find', label: 'Find…', accelerator: 'CmdOrCtrl+F' },
  { action: 'show-shortcuts', label: 'Keyboard Shortcuts', accelerator: 'CmdOrCtrl+/' },
  { action: 'move-tab-to-window', label: 'Move Tab to New Window', accelerator: 'CmdOrCtrl+Shift+O' },
  ...tabDigits.map((n) => ({
    action: `select-tab-${n}`,
    label: n === 9 ? 'Last Tab' : `Tab ${n}`,
    accelerator: `CmdOrCtrl+${n}`,
  })),
];
