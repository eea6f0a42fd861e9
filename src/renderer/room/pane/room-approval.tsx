import type { ToolApprovalRequest } from '../../../common/chat';
import { mayInRoom } from '../../../common/room-rights';
import { ApprovalCard } from '../approvals/approval-card';
import { useRoomContext, useRoomValue } from '../context/room-context';
import { drivesAgent } from '../live/room-state';

/** A request as it stands now, and whether this person may decide about it. */
export function RoomApproval({ request: recorded }: { request: ToolApprovalRequest }) {
  const { id, agentId, driverUserId, accountUserId } = recorded;
  const { handleDecideApproval } = useRoomContext('handleDecideApproval');
  // What was decided is known from the transcript first.
  const pending = useRoomValue(({ pendingApprovals }) => pendingApprovals.find((request) => request.id === id));
  const agentName = useRoomValue(({ agents }) => agents.find((agent) => agent.id === agentId)?.label);
  const deciding = useRoomValue(({ decidingApprovalId }) => decidingApprovalId === id);
  const canDecide = useRoomValue(
    (view) =>
      view.isRoleKnown &&
      mayInRoom('decide', {
        role: view.myRole,
        canManage: false,
        controlMode: view.controlMode,
        drivesAgent: drivesAgent(view, agentId) || (driverUserId !== undefined && driverUserId === view.userId),
      }),
  );
  const isOthersAccount = useRoomValue(({ userId }) => accountUserId !== undefined && accountUserId !== userId);
  return (
    <ApprovalCard
      request={recorded.status === 'pending' && pending ? pending : recorded}
      canDecide={canDecide}
      onlyOnce={isOthersAccount}
      deciding={deciding}
      agentName={agentName}
      onDecide={(approved, alwaysAllow) => handleDecideApproval(id, approved, alwaysAllow)}
    />
  );
}
