/*
 * Offers the Slack connection to those who manage the room and the review flag to those who may
 * raise one. Neither is handled here: the buttons close the settings and open another dialog
 * through the room context.
 */
import { Flag, Webhook } from 'lucide-react';
import { Button } from '../../../kit/button';
import { SettingsAction, SettingsRow, SettingsSection } from '../../../kit/settings-rows';
import { useRoomContext, useRoomValue } from '../../context/room-context';
import { useLeaveSettings } from './use-leave-settings';

export function NotificationsSettings() {
  const room = useRoomContext();
  // Undefined until the room info is there, which reads as "Not connected".
  const hasSlack = useRoomValue(({ roomInfo }) => roomInfo?.slackNotifyConfigured);
  // Wraps the setter of the target dialog into a click handler, so `leaveFor(room.setFlagOpen)`
  // runs on the click and not during rendering.
  const leaveFor = useLeaveSettings();
  return (
    <>
      {room.canManage && (
        <SettingsSection title="Slack" description="Send review requests to a channel">
          <SettingsRow
            icon={Webhook}
            title={hasSlack ? 'Connected' : 'Not connected'}
            description={hasSlack ? 'Review pings are posted to Slack' : 'Connect a Slack webhook to get review pings'}
            control={
              <Button variant={hasSlack ? 'success' : 'secondary'} onClick={leaveFor(room.setSlackOpen)}>
                {hasSlack ? 'Manage' : 'Connect'}
              </Button>
            }
          />
        </SettingsSection>
      )}
      {room.canFlag && (
        <SettingsSection title="Review">
          <SettingsAction
            icon={Flag}
            title="Flag for review"
            description="Ping teammates or Slack about this session"
            onClick={leaveFor(room.setFlagOpen)}
          />
        </SettingsSection>
      )}
    </>
  );
}
