import type { WorkspaceScope } from '../api/workspace-scope';

/** How the window's frame reaches the page of a tab. */
export interface ScopeHandler {
  onSelectScope: (scope: WorkspaceScope) => void;
  onNewTeam: () => void;
  /** The page's own link for a new session. */
  readonly createHref?: string;
}

const handlers = new Map<string, ScopeHandler>();

/** One handler for each tab; the answer takes it back unless a newer one stands there. */
export function registerScopeHandler(tabId: string, handler: ScopeHandler): () => void {
  handlers.set(tabId, handler);
  return () => {
    if (handlers.get(tabId) === handler) handlers.delete(tabId);
  };
}

/** Hidden tabs switch too. */
export function broadcastScope(scope: WorkspaceScope): void {
  for (const handler of [...handlers.values()]) handler.onSelectScope(scope);
}

export const scopeHandlerFor = (tabId: string): ScopeHandler | undefined => handlers.get(tabId);
