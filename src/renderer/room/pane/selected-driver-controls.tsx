import type { RoomAgent } from '../../../common/rooms';
import { useRoomContext, useRoomValue } from '../context/room-context';
import { DriverControls, DriverNotice, type Driving } from '../header/driver-controls';
import { drivesAgent } from '../live/room-state';

/** A request without an agent is for the room as a whole, and stands with the selected agent. */
function useDriving(agent: RoomAgent | null): Driving {
  const room = useRoomContext(
    'selectedAgentId',
    'canManage',
    'pendingRequest',
    'pendingOutgoingDrive',
    'requestDrive',
    'releaseDrive',
    'handleGrantDrive',
    'dismissDriveRequest',
  );
  const agentId = agent?.id;
  const amDriver = useRoomValue((view) => drivesAgent(view, agentId));
  const concerns = (request: { agentId?: string } | null) =>
    request !== null && (request.agentId || (room.selectedAgentId ?? undefined)) === agentId;
  const { pendingRequest } = room;
  return {
    agentLabel: agent?.label,
    amDriver,
    canGrant: room.canManage || amDriver,
    pendingRequest:
      pendingRequest?.name && concerns(pendingRequest)
        ? { name: pendingRequest.name, isForAll: !pendingRequest.agentId }
        : undefined,
    pendingOutgoing: concerns(room.pendingOutgoingDrive),
    onRequestDrive: () => room.requestDrive(agentId),
    onReleaseDrive: () => room.releaseDrive(agentId),
    onGrantDrive: room.handleGrantDrive,
    onDismissRequest: room.dismissDriveRequest,
  };
}

/** Control of the selected agent. */
export function SelectedDriverControls() {
  const { selectedAgent } = useRoomContext('selectedAgent');
  return <DriverControls {...useDriving(selectedAgent)} />;
}

/** Who asks for control of the agent. Stands in a positioned element around its composer. */
export function AgentDriverNotice({ agent }: { agent: RoomAgent | null }) {
  const { showDriverControls } = useRoomContext('showDriverControls');
  const driving = useDriving(agent);
  return showDriverControls && <DriverNotice {...driving} />;
}
