import { useEffect, useEffectEvent, useRef, useState } from 'react';
import type { RoomAgent } from '../../../common/rooms';
import { fetchWorkspaceGit } from '../../api/agent-workspace';
import { cn } from '../../lib/cn';
import { useOnceOnView } from '../../lib/on-view';
import { useAnswersFor } from '../../lib/resource';
import { useRoomValue } from '../context/room-context';
import { BranchName, ComposerBranchMenu } from './composer-branch-menu';
import { ContextUsage, contextUsage } from './context-usage';
import { sharesFolder, subscribeWorkspaceGit, type WorkspaceGitNews } from './workspace-git';

const hasLocalRepo = ({ runtime, repoPath, machineId }: RoomAgent) =>
  runtime === 'local' && Boolean(repoPath || machineId);

/** The branch that an agent works on: as its record says, until somebody knows better. */
function useAgentBranch(agent: RoomAgent): [branch: string | null, setBranch: (branch: string | null) => void] {
  const { id, roomId, status, branch: recorded = '' } = agent;
  const [shown, setShown] = useState({ recorded, branch: recorded || null });
  if (shown.recorded !== recorded) setShown({ recorded, branch: recorded || null });

  /** A look at the folder that began before the latest news tells what was, not what is. */
  const news = useRef(0);
  const setBranch = (branch: string | null) => {
    news.current++;
    setShown({ recorded, branch });
  };

  const agents = useRoomValue((room) => room.agents);
  const onNews = useEffectEvent((change: WorkspaceGitNews) => {
    const isMeant =
      change.agentId === id ||
      sharesFolder(
        agent,
        agents.find((other) => other.id === change.agentId),
      );
    if (isMeant && change.roomId === roomId) setBranch(change.branch);
  });
  useEffect(() => subscribeWorkspaceGit((change) => onNews(change)), []);

  const isLocal = hasLocalRepo(agent);
  const answersFor = useAnswersFor(status);
  const read = useOnceOnView(() => {
    if (!isLocal) return;
    const before = news.current;
    answersFor(
      (signal) => fetchWorkspaceGit(roomId, id, { signal }),
      ({ branch }) => branch && news.current === before && setBranch(branch),
    ).catch(() => {});
  });
  // biome-ignore lint/correctness/useExhaustiveDependencies: a run may switch the branch
  useEffect(read, [status, isLocal, roomId, id]);

  return [shown.branch, setBranch];
}

interface Props {
  agent: RoomAgent;
  /** Without space at its sides. */
  compact?: boolean;
}

/** What an agent works on and how full its context is, in a line above its composer. */
export const AgentComposerStatus = (props: Props) => (
  <StatusOf key={`${props.agent.roomId}:${props.agent.id}`} {...props} />
);

function StatusOf({ agent, compact = false }: Props) {
  const [branch, setBranch] = useAgentBranch(agent);
  const hasRepo = agent.hasRepo !== false || hasLocalRepo(agent);
  const shownBranch = hasRepo ? branch : null;
  const canWork = useRoomValue((room) => room.canWork);
  if (!shownBranch && !contextUsage(agent.usage)) return null;
  return (
    <div className={cn('flex h-7 items-center justify-between gap-3 text-xs text-muted', !compact && 'px-1.5')}>
      {!shownBranch && <span />}
      {shownBranch && !canWork && <BranchName branch={shownBranch} />}
      {shownBranch && canWork && (
        <ComposerBranchMenu roomId={agent.roomId} agentId={agent.id} branch={shownBranch} onBranch={setBranch} />
      )}
      <ContextUsage usage={agent.usage} />
    </div>
  );
}
