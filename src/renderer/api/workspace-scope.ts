import { readStored, writeStored } from '../lib/page-storage';

/** "personal", or the id of a team workspace. */
export type WorkspaceScope = string;

export const SELECTED_WORKSPACE_KEY = 'plove:selectedWorkspace';
export const WORKSPACE_CHANGE_EVENT = 'plove:workspace-change';
export const ORGS_CHANGE_EVENT = 'plove:orgs-change';

/** What was stored before another window chose: this one goes on in its own workspace. */
let own: string | null = null;
window.addEventListener('storage', ({ key, oldValue }) => {
  if (key === SELECTED_WORKSPACE_KEY) own ??= oldValue ?? 'personal';
});

/** Read from page storage each time, so that two readers never disagree. */
export function readSelectedWorkspace(): WorkspaceScope {
  return (own ?? readStored(SELECTED_WORKSPACE_KEY))?.trim() || 'personal';
}

/** Whether nobody has ever chosen a workspace in this app. */
export const isWorkspaceUnchosen = (): boolean => own === null && !readStored(SELECTED_WORKSPACE_KEY);

/** Announced even when it could not be stored: the open page follows the choice all the same. */
export function writeSelectedWorkspace(scope: WorkspaceScope): void {
  own = null;
  writeStored(SELECTED_WORKSPACE_KEY, scope);
  window.dispatchEvent(new CustomEvent<WorkspaceScope>(WORKSPACE_CHANGE_EVENT, { detail: scope }));
}

/** Tells the window that the person's workspaces, or one of their records, changed on the server. */
export function notifyOrgsChanged(): void {
  window.dispatchEvent(new Event(ORGS_CHANGE_EVENT));
}
