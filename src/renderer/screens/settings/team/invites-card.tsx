import { Link2 } from 'lucide-react';
import { useState } from 'react';
import type { OrgInvite } from '../../../../common/workspaces';
import { createOrgInvite, fetchOrgInvites, revokeOrgInvite, sendOrgInviteEmails } from '../../../api/invites';
import { platformConfig } from '../../../api/platform';
import { Button } from '../../../kit/button';
import { SettingsBlock, SettingsCard } from '../../../kit/settings/settings-card';
import { RowIcon } from '../../../kit/settings/settings-row';
import { StatusLine } from '../../../kit/settings/status-line';
import { useRefreshed } from '../../../lib/use-refreshed';
import { orgRoleLabel } from '../../../state/workspace-roles';
import { InviteEmailForm } from '../../../widgets/invites/invite-email-form';
import { LocalLinkNote } from '../../../widgets/invites/local-link-note';
import { useMailEnabled } from '../../../widgets/invites/use-mail-enabled';
import { CardLoading } from '../card-loading';
import { RoleBadge } from './role-badge';
import { type GivenRole, RoleSelect } from './role-select';
import type { Team } from './team';
import { TeamList } from './team-list';

const idOf = ({ code }: OrgInvite) => code;
const linkOf = ({ code }: OrgInvite) => `${platformConfig.publicWebOrigin()}/org-invite/${code}`;

/** Whether the clipboard took the link. */
async function copyLink(invite: OrgInvite): Promise<boolean> {
  try {
    await navigator.clipboard.writeText(linkOf(invite));
    return true;
  } catch {
    return false;
  }
}

export function InvitesCard({ org, members, canManage, action }: Team) {
  // Somebody's links end when they are demoted or removed.
  const invites = useRefreshed(canManage ? org.id : null, fetchOrgInvites, members);
  const [role, setRole] = useState<GivenRole>('member');
  const mailEnabled = useMailEnabled();
  const list = canManage ? invites.data : [];
  const busy = action.pending.length > 0;

  const create = () =>
    action.run('invites', 'Failed to create invite', async () => {
      const invite = await createOrgInvite(org.id, { role });
      invites.update((held) => [invite, ...(held ?? [])]);
      return `${orgRoleLabel(role)} invite link created${(await copyLink(invite)) ? ' and copied' : ''}`;
    });
  const copy = (invite: OrgInvite) =>
    action.run('invites', '', async () => {
      if (!(await copyLink(invite))) throw new Error('The link couldn’t be copied. Select it and copy it by hand.');
      return 'Invite link copied';
    });
  const revoke = ({ code }: OrgInvite) =>
    action.run('invites', 'Failed to revoke invite', async () => {
      await revokeOrgInvite(org.id, code);
      invites.update((held) => held?.filter((invite) => invite.code !== code) ?? null);
    });

  const row = (invite: OrgInvite) => (
    <>
      <RowIcon icon={Link2} />
      <div className="min-w-0 flex-1">
        {invite.email && <div className="truncate text-ink">{invite.email}</div>}
        <div className="truncate font-mono text-sm text-secondary select-all">{linkOf(invite)}</div>
      </div>
      <RoleBadge role={invite.role} />
      <div className="flex gap-1">
        <Button size="sm" disabled={busy} onClick={() => copy(invite)}>
          Copy
        </Button>
        <Button size="sm" variant="danger" disabled={busy} onClick={() => revoke(invite)}>
          Revoke
        </Button>
      </div>
    </>
  );

  return (
    <SettingsCard
      title="Invites"
      description="Invite as Admin to add a co-lead, or as Member to work with agents and merge what they do. Share a link, or email people their own invite."
      action={
        canManage && (
          <>
            <RoleSelect label="Invite role" value={role} onChange={setRole} />
            <Button variant="primary" icon={Link2} disabled={busy} onClick={create}>
              Create link
            </Button>
          </>
        )
      }
    >
      {canManage && mailEnabled && (
        <SettingsBlock className="gap-1.5">
          <h4 className="text-ui font-medium text-secondary">Invite by email as {orgRoleLabel(role)}</h4>
          <InviteEmailForm
            place={org.id}
            compact
            onSend={(emails) => sendOrgInviteEmails(org.id, { emails, role })}
            onSent={invites.reload}
          />
        </SettingsBlock>
      )}
      {canManage && <LocalLinkNote className="px-4 py-2.5" />}
      {(!list || invites.error) && <CardLoading resource={invites} />}
      {list?.length === 0 && <SettingsBlock className="text-sm text-muted">No active invite links.</SettingsBlock>}
      {list && list.length > 0 && (
        <TeamList label="Invites" items={list} idOf={idOf}>
          {row}
        </TeamList>
      )}
      <StatusLine {...action.statusAt('invites')} className="px-4 py-2.5" />
    </SettingsCard>
  );
}
