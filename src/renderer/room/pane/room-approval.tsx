import type { ReactNode } from 'react';
import type { ToolApprovalRequest } from '../../../common/chat';
import { mayInRoom } from '../../../common/room-rights';
import { DecisionList } from '../../kit/decision-list';
import { ApprovalCard, CompactApproval } from '../approvals/approval-card';
import { RefusalNote } from '../context/refusal-note';
import { useRoomContext, useRoomValue } from '../context/room-context';
import type { RoomView } from '../context/room-view';
import { drivesAgent } from '../live/room-state';
import { useIsTile } from './tile';

const mayDecide = (view: RoomView, { agentId, driverUserId }: ToolApprovalRequest): boolean =>
  view.isRoleKnown &&
  mayInRoom('decide', {
    role: view.myRole,
    canManage: false,
    controlMode: view.controlMode,
    drivesAgent: drivesAgent(view, agentId) || (driverUserId !== undefined && driverUserId === view.userId),
  });

/** A request as it stands now, and what this person may do about it. */
function useApproval(recorded: ToolApprovalRequest) {
  const { id, agentId, accountUserId } = recorded;
  const { handleDecideApproval } = useRoomContext();
  // What was decided is known from the transcript first.
  const pending = useRoomValue(({ pendingApprovals }) => pendingApprovals.find((request) => request.id === id));
  const agentName = useRoomValue(({ agents }) => agents.find((agent) => agent.id === agentId)?.label);
  const deciding = useRoomValue(({ decidingApprovalIds }) => decidingApprovalIds.includes(id));
  const canDecide = useRoomValue((view) => mayDecide(view, recorded));
  const isOthersAccount = useRoomValue(({ userId }) => accountUserId !== undefined && accountUserId !== userId);
  return {
    request: recorded.status === 'pending' && pending ? pending : recorded,
    canDecide,
    onlyOnce: isOthersAccount,
    deciding,
    agentName,
    onDecide: (approved: boolean, alwaysAllow?: boolean) => handleDecideApproval(id, approved, alwaysAllow),
  };
}

export function RoomApproval({ request }: { request: ToolApprovalRequest }) {
  const approval = useApproval(request);
  const isTile = useIsTile();
  if (isTile && approval.request.status === 'pending') {
    const asks = request.askedByName ? `${request.askedByName} asks` : 'Asks';
    return (
      <p className="text-sm text-muted">
        {asks} to run {request.toolName}. Decide at the top.
      </p>
    );
  }
  return (
    <>
      <ApprovalCard {...approval} />
      <RefusalNote owner={request.id} className="pt-1" />
    </>
  );
}

/** Around an agent's chat, or that of all: a new request there pushes up the others. */
export function ChatDecisions({ agentId, children }: { agentId: string | null; children: ReactNode }) {
  const { pendingApprovals, decidingApprovalIds } = useRoomContext();
  const waiting = pendingApprovals.filter((request) => !agentId || request.agentId === agentId).map(({ id }) => id);
  return (
    <DecisionList place={agentId} waiting={waiting} decided={decidingApprovalIds}>
      {children}
    </DecisionList>
  );
}

/** What a tile's room waits for, whichever of its chats is shown and however far that has scrolled. */
export function TileApproval() {
  // One that waits for somebody else hides none that waits for this person.
  const first = useRoomValue(
    (view) => view.pendingApprovals.find((request) => mayDecide(view, request)) ?? view.pendingApprovals[0],
  );
  const count = useRoomValue(({ pendingApprovals }) => pendingApprovals.length);
  const { decidingApprovalIds } = useRoomContext();
  return (
    <DecisionList waiting={first ? [first.id] : []} decided={decidingApprovalIds}>
      {first && <FirstApproval key={first.id} request={first} more={count - 1} />}
    </DecisionList>
  );
}

const FirstApproval = ({ request, more }: { request: ToolApprovalRequest; more: number }) => (
  <>
    <CompactApproval {...useApproval(request)} more={more} />
    <RefusalNote owner={request.id} className="mx-2" />
  </>
);
