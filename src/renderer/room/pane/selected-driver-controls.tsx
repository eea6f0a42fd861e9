import { useRoomContext, useRoomValue } from '../context/room-context';
import { DriverControls, DriverNotice, type Driving } from '../header/driver-controls';

function useSelectedDriving(): Driving {
  const room = useRoomContext(
    'selectedAgentId',
    'amDrivingSelected',
    'canManage',
    'pendingRequest',
    'pendingOutgoingDrive',
    'requestDrive',
    'releaseDrive',
    'handleGrantDrive',
    'dismissDriveRequest',
  );
  const agentLabel = useRoomValue(({ selectedAgent }) => selectedAgent?.label);
  const agentId = room.selectedAgentId ?? undefined;
  /** A request without an agent is for the room as a whole. */
  const concerns = (request: { agentId?: string } | null) =>
    request !== null && (!request.agentId || request.agentId === agentId);
  const { pendingRequest } = room;
  return {
    agentLabel,
    amDriver: room.amDrivingSelected,
    canGrant: room.canManage || room.amDrivingSelected,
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
export const SelectedDriverControls = () => <DriverControls {...useSelectedDriving()} />;

/** Who asks for it. Stands in a positioned element around that agent's composer. */
export function SelectedDriverNotice() {
  const { showDriverControls } = useRoomContext('showDriverControls');
  const driving = useSelectedDriving();
  return showDriverControls && <DriverNotice {...driving} />;
}
