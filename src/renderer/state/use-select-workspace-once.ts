import { useEffect, useRef } from 'react';
import {
  isWorkspaceUnchosen,
  readSelectedWorkspace,
  type WorkspaceScope,
  writeSelectedWorkspace,
} from '../api/workspace-scope';
import { useTabActive } from '../lib/on-view';

/**
 * Opening a record selects its workspace, as soon as that is known: once, and not from a tab in the background. A guest's
 * session moves from their personal workspace to its team when they join that.
 */
export function useSelectWorkspaceOnce(scope: WorkspaceScope | undefined): void {
  const isActive = useTabActive();
  const selected = useRef<WorkspaceScope>(undefined);
  useEffect(() => {
    if (!scope || !isActive || selected.current === scope) return;
    selected.current = scope;
    if (isWorkspaceUnchosen() || readSelectedWorkspace() !== scope) writeSelectedWorkspace(scope);
  }, [scope, isActive]);
}
