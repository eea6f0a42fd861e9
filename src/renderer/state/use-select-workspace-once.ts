import { useEffect, useRef } from 'react';
import { readSelectedWorkspace, type WorkspaceScope, writeSelectedWorkspace } from '../api/workspace-scope';
import { useTabActive } from '../lib/on-view';

/** Opening a record selects its workspace, as soon as that is known: once, and not from a tab in the background. */
export function useSelectWorkspaceOnce(scope: WorkspaceScope | undefined): void {
  const isActive = useTabActive();
  const selected = useRef(false);
  useEffect(() => {
    if (!scope || !isActive || selected.current) return;
    selected.current = true;
    if (readSelectedWorkspace() !== scope) writeSelectedWorkspace(scope);
  }, [scope, isActive]);
}
