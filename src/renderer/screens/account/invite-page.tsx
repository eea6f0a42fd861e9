import { joinViaInvite } from '../../api/invites';
import { RedeemInvite } from './redeem-invite';

export function InvitePage() {
  return (
    <RedeemInvite
      progress="Joining session…"
      join={joinViaInvite}
      onJoined={({ roomId }) => `/room/${encodeURIComponent(roomId)}?welcome=invite`}
    />
  );
}
