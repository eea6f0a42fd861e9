import { joinOrgViaInvite } from '../../api/orgs';
import { writeSelectedWorkspace } from '../../api/workspace-scope';
import { RedeemInvite } from './redeem-invite';

export function OrgInvitePage() {
  return (
    <RedeemInvite
      progress="Joining team…"
      join={joinOrgViaInvite}
      onJoined={({ id, name }) => {
        writeSelectedWorkspace(id);
        return `/dashboard?notice=${encodeURIComponent(`Joined team “${name}”`)}`;
      }}
    />
  );
}
