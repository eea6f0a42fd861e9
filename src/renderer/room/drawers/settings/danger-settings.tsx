/*
 * Renders the ways out of a room: stopping it for everyone, and leaving it oneself. The two
 * sections are decided separately, so a person who can manage the room without being its host sees
 * both while it isn't archived. Both rows hand over to handlers of the room context, and nothing
 * is kept here.
 */
import { LogOut, Power } from 'lucide-react';
import { SettingsAction, SettingsSection } from '../../../kit/settings-rows';
import { useRoomContext, useRoomValue } from '../../context/room-context';
import { isOpenToTeam } from '../../context/room-view';

export function DangerSettings() {
  const room = useRoomContext();
  // Changes the wording under Leave and nothing else: an open room doesn't make its own members
  // look for the invite link.
  const isOpen = useRoomValue(isOpenToTeam);
  return (
    <>
      {room.canManage && !room.isArchived && (
        <SettingsSection
          title="Stop session"
          description="Everyone is disconnected and the session closes. Agents stop running."
        >
          <SettingsAction
            tone="danger"
            icon={Power}
            title={room.stopping ? 'Stopping…' : 'Stop this session'}
            description="You'll be asked to confirm"
            disabled={room.stopping}
            onClick={room.handleStopSession}
          />
        </SettingsSection>
      )}
      {!room.amHost && (
        <SettingsSection
          title="Leave"
          description={
            isOpen
              ? 'You can open it again later. Guests need their invite link.'
              : 'You can rejoin later with the invite link.'
          }
        >
          <SettingsAction tone="danger" icon={LogOut} title="Leave session" onClick={room.handleLeaveSession} />
        </SettingsSection>
      )}
    </>
  );
}
