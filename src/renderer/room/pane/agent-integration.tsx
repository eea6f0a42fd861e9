import { isFeatureAgent } from '../../../common/message-kinds';
import type { RoomAgent } from '../../../common/rooms';
import { useAction } from '../../lib/use-action';
import { integrateButtonState } from '../agent-status/integrate-button-state';
import { IntegrateButton } from '../composer/integrate-button';
import { useRoomContext, useRoomValue } from '../context/room-context';
import { resolveAgentRunStatus } from '../live/agent-status';

/** Hands an agent's branch on, for whoever manages the room; only where there is something to hand on. */
export function AgentIntegration({ agent, compact }: { agent: RoomAgent; compact?: boolean }) {
  const { roomInfo, canManage, handleIntegrateAgent } = useRoomContext();
  const isBusy = useRoomValue(({ statusByAgent }) => resolveAgentRunStatus(agent, statusByAgent)) === 'running';
  const { run, pending } = useAction(agent.id);
  const isSingle = useRoomValue(
    ({ agents }) => agents.filter((other) => isFeatureAgent(other) && other.status !== 'stopped').length <= 1,
  );
  if (!canManage || !isFeatureAgent(agent) || agent.status === 'stopped' || !agent.repoUrl || !agent.branch)
    return null;
  return (
    <IntegrateButton
      compact={compact}
      hasPr={Boolean(roomInfo?.integrationPrUrl || roomInfo?.prUrl || agent.prUrl)}
      singleAgent={isSingle}
      state={integrateButtonState(agent.id, roomInfo?.integrationJob)}
      queuedBehind={roomInfo?.integrationJob?.sourceLabel}
      disabled={isBusy}
      busy={pending}
      onClick={() => void run(() => handleIntegrateAgent(agent.id))}
    />
  );
}
