import { joinViaInvite } from '../../api/invites';
import { roomHref } from '../../navigation/room-href';
import { RedeemInvite } from './redeem-invite';

export function InvitePage() {
  return (
    <RedeemInvite
      progress="Joining session…"
      join={joinViaInvite}
      onJoined={({ roomId }) => `${roomHref(roomId)}?welcome=invite`}
    />
  );
}
