import { dynamic } from '../../kit/dynamic';
import { useRoomContext } from '../context/room-context';
import { FlagForReviewDialog } from './flag-dialog';
import { InvitePanel } from './invite-panel';
import { MemberRoster } from './member-roster';
import { RoomSettingsDialog } from './settings/settings-dialog';
import { SlackConnectModal } from './slack-dialog';

const SidePanel = dynamic(async () => (await import('./changes-panel')).SidePanel, { loading: () => null });

/** The dialogs and drawers of an open room, each behind its flag in the room's context. Needs no team navigation. */
export function RoomDrawers() {
  const { changesOpen, rosterOpen } = useRoomContext();
  return (
    <>
      {changesOpen && <SidePanel />}
      <RoomSettingsDialog />
      <InvitePanel />
      <FlagForReviewDialog />
      <SlackConnectModal />
      {rosterOpen && <MemberRoster />}
    </>
  );
}
