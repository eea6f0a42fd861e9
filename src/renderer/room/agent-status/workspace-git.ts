/** Every view of an agent's branch in the window hears of a switch that is made in one of them. */

const WORKSPACE_GIT_EVENT = 'nuvra-workspace-git';

export interface WorkspaceGitNews {
  roomId: string;
  agentId: string;
  /** Null while no branch is checked out. */
  branch: string | null;
}

export function publishWorkspaceGit(roomId: string, agentId: string, branch?: string | null): void {
  const detail: WorkspaceGitNews = { roomId, agentId, branch: branch || null };
  window.dispatchEvent(new CustomEvent(WORKSPACE_GIT_EVENT, { detail }));
}

export function subscribeWorkspaceGit(handler: (news: WorkspaceGitNews) => void): () => void {
  const listener = (event: Event) => {
    const { roomId, agentId, branch } = (event as CustomEvent<Partial<WorkspaceGitNews> | null>).detail ?? {};
    if (roomId && agentId) handler({ roomId, agentId, branch: branch || null });
  };
  window.addEventListener(WORKSPACE_GIT_EVENT, listener);
  return () => window.removeEventListener(WORKSPACE_GIT_EVENT, listener);
}
