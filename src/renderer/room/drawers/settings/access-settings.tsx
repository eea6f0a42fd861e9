import { Check, Link2, UserPlus, Users } from 'lucide-react';
import type { RoomVisibility } from '../../../../common/rooms';
import { platformConfig } from '../../../api/platform';
import { RadioCards } from '../../../kit/radio-cards';
import { StatusLine } from '../../../kit/settings/status-line';
import { SettingsAction, SettingsSection } from '../../../kit/settings-rows';
import { type Question, useConfirm } from '../../../kit/use-confirm';
import { useAction } from '../../../lib/use-action';
import { roomHref } from '../../../navigation/room-href';
import { linkReach } from '../../../widgets/invites/local-link-note';
import { useRoomContext, useRoomValue } from '../../context/room-context';
import { isOpenToTeam, isTeamRoom, type RoomView } from '../../context/room-view';
import { useCopyLink } from '../use-copy-link';
import { useLeaveSettings } from './use-leave-settings';

const CHOICES = [
  { value: 'team', label: 'Team', description: 'Everyone in the workspace' },
  {
    value: 'private',
    label: 'Private',
    description: 'Only invited people. If the host leaves the workspace, its owner takes over.',
  },
] as const;

const MAKE_PRIVATE: Question = {
  title: 'Make this session private?',
  text: "Teammates who weren't invited will lose access and be removed from it.",
  action: 'Make private',
  danger: true,
};

const visibilityOf = ({ roomInfo }: RoomView) => roomInfo?.visibility ?? 'team';

export function AccessSettings() {
  const room = useRoomContext();
  const isTeam = useRoomValue(isTeamRoom);
  const isOpen = useRoomValue(isOpenToTeam);
  const leaveFor = useLeaveSettings();
  const { ask } = useConfirm();
  const { copiedLink, copy } = useCopyLink(ask, 'Copy this session link:');
  const link = `${platformConfig.publicWebOrigin()}${roomHref(room.roomId)}`;
  return (
    <>
      {isTeam && <Visibility ask={ask} />}
      <SettingsSection
        title="Share"
        description={
          isOpen
            ? 'Everyone in the workspace can already open this session. Invite links add people from outside it.'
            : `Only people ${room.canManage ? 'you invite' : 'who are invited'} can join this session.`
        }
      >
        <SettingsAction
          icon={copiedLink ? Check : Link2}
          title={copiedLink ? 'Link copied' : 'Copy session link'}
          description={link}
          trailing={linkReach() && <span className="shrink-0 text-xs text-faint">{linkReach()}</span>}
          onClick={() => copy(link)}
        />
        <SettingsAction
          icon={UserPlus}
          title="Invite links"
          description={room.canManage ? 'Create and revoke join links' : 'View active join links'}
          onClick={leaveFor(room.setInviteOpen)}
        />
      </SettingsSection>
      <SettingsSection title="People">
        <SettingsAction
          icon={Users}
          title="Members and roles"
          description={room.canManage ? 'Change roles or remove people' : 'See who is in this session'}
          onClick={leaveFor(room.setRosterOpen)}
        />
      </SettingsSection>
    </>
  );
}

function describeVisibility(visibility: RoomVisibility, canManage: boolean): string {
  if (canManage) {
    return 'Private sessions are hidden from the rest of the workspace — only you and people you invite can open them.';
  }
  return visibility === 'private'
    ? 'Private — only people who were invited can open this session.'
    : 'Everyone in this workspace can open this session.';
}

function Visibility({ ask }: { ask: (question: Question) => Promise<boolean> }) {
  const { canManage, handleVisibilityChange } = useRoomContext();
  const visibility = useRoomValue(visibilityOf);
  const { run, pending, error } = useAction(null, "Couldn't change who can see this session");
  async function choose(next: RoomVisibility): Promise<void> {
    if (next === 'team' || (await ask(MAKE_PRIVATE))) await run(() => handleVisibilityChange(next));
  }
  const options = CHOICES.map((choice) => ({ ...choice, disabled: !canManage || pending }));
  return (
    <SettingsSection title="Who can see it" description={describeVisibility(visibility, canManage)}>
      <RadioCards label="Who can see it" options={options} value={visibility} onChange={choose} />
      <StatusLine error={error} />
    </SettingsSection>
  );
}
