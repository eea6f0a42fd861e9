import type { RoomAgent } from '../../../common/rooms';
import { DecisionList } from '../../kit/decision-list';
import { useRoomContext, useRoomValue } from '../context/room-context';
import { DriverControls, DriverNotice, type Driving } from '../header/driver-controls';
import { driveRequestId, drivesAgent } from '../live/room-state';

/** A request without an agent is for the room as a whole, and stands with the selected agent. */
function useDriving(agent: RoomAgent | null): Driving {
  const room = useRoomContext();
  const agentId = agent?.id;
  const amDriver = useRoomValue((view) => drivesAgent(view, agentId));
  const concerns = (request: { agentId?: string } | null) =>
    request !== null && (request.agentId || (room.selectedAgentId ?? undefined)) === agentId;
  const request = room.pendingRequests.find((each) => each.name && concerns(each));
  return {
    agentLabel: agent?.label,
    amDriver,
    canGrant: room.canManage || amDriver,
    pendingRequest: request && { id: driveRequestId(request), name: request.name, isForAll: !request.agentId },
    pendingOutgoing: concerns(room.pendingOutgoingDrive),
    onRequestDrive: () => room.requestDrive(agentId),
    onReleaseDrive: () => room.releaseDrive(agentId),
    onGrantDrive: () => request && room.handleGrantDrive(request),
    onDismissRequest: () => request && room.dismissDriveRequest(request),
  };
}

/** Control of the selected agent. */
export function SelectedDriverControls() {
  const { selectedAgent } = useRoomContext();
  return <DriverControls {...useDriving(selectedAgent)} />;
}

/** Who asks for control of the agent. Stands in a positioned element around its composer. */
export function AgentDriverNotice({ agent }: { agent: RoomAgent | null }) {
  const { showDriverControls, answeredRequestIds } = useRoomContext();
  const driving = useDriving(agent);
  const request = driving.pendingRequest;
  return (
    <DecisionList place={agent?.id} waiting={request?.id ? [request.id] : []} decided={answeredRequestIds}>
      {showDriverControls && <DriverNotice {...driving} />}
    </DecisionList>
  );
}
