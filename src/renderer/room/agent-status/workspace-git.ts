/** Every view of an agent's branch in the window hears of a switch that is made in one of them. */
import type { RoomAgent } from '../../../common/rooms';
import { listen } from '../../lib/listen';

const WORKSPACE_GIT_EVENT = 'nuvra-workspace-git';

export interface WorkspaceGitNews {
  roomId: string;
  agentId: string;
  /** Null while no branch is checked out. */
  branch: string | null;
}

/** Two agents in one folder are always on the same branch. */
export const sharesFolder = (agent: RoomAgent, other?: RoomAgent): boolean =>
  agent.runtime === 'local' &&
  other?.runtime === 'local' &&
  Boolean(agent.repoPath) &&
  agent.repoPath === other.repoPath &&
  agent.machineId === other.machineId;

export function publishWorkspaceGit(roomId: string, agentId: string, branch?: string | null): void {
  const detail: WorkspaceGitNews = { roomId, agentId, branch: branch || null };
  window.dispatchEvent(new CustomEvent(WORKSPACE_GIT_EVENT, { detail }));
}

export const subscribeWorkspaceGit = (handler: (news: WorkspaceGitNews) => void): (() => void) =>
  listen(window, {
    [WORKSPACE_GIT_EVENT]({ detail }: CustomEvent<Partial<WorkspaceGitNews> | null>) {
      const { roomId, agentId, branch } = detail ?? {};
      if (roomId && agentId) handler({ roomId, agentId, branch: branch || null });
    },
  });
