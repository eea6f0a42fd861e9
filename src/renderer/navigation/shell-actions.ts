import { createContext, useContext } from 'react';

interface OpenPageOptions {
  /** "new" opens a window; the other two show the page in the active tab. */
  mode?: 'new' | 'current' | 'focus-or-new';
  /** Matters only where the window has no tab left. */
  background?: boolean;
}

/** What the window offers to everything drawn inside it. */
export interface ShellActions {
  openPage: (href: string, options?: OpenPageOptions) => void;
  openWindow: (href?: string) => void;
  toggleSidebar: () => void;
  openCommandPalette: () => void;
}

export const ShellActionsContext = createContext<ShellActions | null>(null);

export function useShellActions(): ShellActions {
  const actions = useContext(ShellActionsContext);
  if (!actions) throw new Error('useShellActions must be used inside DesktopShell');
  return actions;
}

const nowhere = () => {};

/** Does nothing outside the shell. */
export const useOpenPage = (): ShellActions['openPage'] => useContext(ShellActionsContext)?.openPage ?? nowhere;
