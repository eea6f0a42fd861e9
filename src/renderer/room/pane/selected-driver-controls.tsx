import { useRoomContext, useRoomValue } from '../context/room-context';
import { DriverControls } from '../header/driver-controls';
import { chatContent } from './agent-chat';

/** Control of the selected agent. */
export function SelectedDriverControls() {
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
  const isEmpty = useRoomValue(
    (view) => !view.splitActive && view.chatFilterAgentId !== null && chatContent(view) === 'empty',
  );
  const agentLabel = useRoomValue(({ selectedAgent }) => selectedAgent?.label);
  const agentId = room.selectedAgentId ?? undefined;
  /** A request without an agent is for the room as a whole. */
  const concerns = (request: { agentId?: string } | null) =>
    request !== null && (!request.agentId || request.agentId === agentId);
  return (
    <DriverControls
      agentLabel={agentLabel}
      amDriver={room.amDrivingSelected}
      canGrant={room.canManage || room.amDrivingSelected}
      pendingRequest={concerns(room.pendingRequest) ? room.pendingRequest?.name : undefined}
      pendingOutgoing={concerns(room.pendingOutgoingDrive)}
      onRequestDrive={() => room.requestDrive(agentId)}
      onReleaseDrive={() => room.releaseDrive(agentId)}
      onGrantDrive={room.handleGrantDrive}
      onDismissRequest={room.dismissDriveRequest}
      hasBottomFree={isEmpty}
    />
  );
}
