import { useEffect, useRef } from 'react';
import {
  isWorkspaceUnchosen,
  readSelectedWorkspace,
  type WorkspaceScope,
  writeSelectedWorkspace,
} from '../api/workspace-scope';
import { useTabActive } from '../lib/on-view';

/**
 * Opening a record selects its workspace, as soon as that is known: once, and not from a tab in the background. Who joins a
 * team afterwards stays with what they have open.
 */
export function useSelectWorkspaceOnce(scope: WorkspaceScope | undefined): void {
  const isActive = useTabActive();
  const selected = useRef(false);
  useEffect(() => {
    if (!scope || !isActive || selected.current) return;
    selected.current = true;
    if (isWorkspaceUnchosen() || readSelectedWorkspace() !== scope) writeSelectedWorkspace(scope);
  }, [scope, isActive]);
}
