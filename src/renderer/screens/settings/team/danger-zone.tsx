/*
 * Offers a workspace's owner its transfer and its deletion. Both rows ask for confirmation and
 * then run through the action shared by the team's settings, which holds the pending state and the
 * messages. A run in progress disables both buttons, so the two steps can't overlap from here.
 */
import { useMemo, useState } from 'react';
import { deleteOrg, transferOrgOwnership } from '../../../api/orgs';
import { Button } from '../../../kit/button';
import { Input } from '../../../kit/input';
import { Select } from '../../../kit/select';
import { SettingsCard } from '../../../kit/settings/settings-card';
import { SettingsRow } from '../../../kit/settings/settings-row';
import { StatusLine } from '../../../kit/settings/status-line';
import { useConfirm } from '../../../kit/use-confirm';
import { useRouter } from '../../../navigation/router';
import { setOrgs } from '../../../state/orgs-store';
import type { Team } from './team';

/** The owner's two last steps. After a transfer only its notice is left. */
export function DangerZone(team: Team) {
  // The role changes as soon as the transfer is stored, which removes the rows. The message
  // survives because it is held in the team's action and not in the row.
  if (team.org.role !== 'owner') return <StatusLine {...team.action.statusAt('transfer')} />;
  return (
    <SettingsCard
      className="border-danger-line"
      title={<span className="text-danger-text">Danger zone</span>}
      description="Hand the workspace to someone else, or delete it for good."
    >
      <TransferRow {...team} />
      <DeleteRow {...team} />
    </SettingsCard>
  );
}

function TransferRow({ org, members, userId, action, setOrg, reload }: Team) {
  const [target, setTarget] = useState('');
  const confirm = useConfirm();
  // Owners and the person themselves are left out, since neither can be given the ownership anew.
  // Two members may share a name, so the email is shown as well.
  const choices = useMemo(
    () =>
      members
        .filter((member) => member.role !== 'owner' && member.userId !== userId)
        .map((member) => (
          <option key={member.userId} value={member.userId}>
            {member.name} ({member.email})
          </option>
        )),
    [members, userId],
  );

  // The button stays disabled while the target is empty, so a member has been picked by the time
  // this runs. Nothing is sent if the question is declined.
  const transfer = async () => {
    // Falls back when the member has left the list or has an empty name.
    const name = members.find((member) => member.userId === target)?.name || 'this member';
    const question = { title: `Transfer ownership to ${name}?`, text: 'You will become an admin.', action: 'Transfer' };
    if (!(await confirm.ask({ ...question, danger: true }))) return;
    await action.run('transfer', 'Failed to transfer ownership', async () => {
      // The server's answer is stored first, so the new role shows without waiting for the reload,
      // which then brings the members' roles up to date.
      setOrg(await transferOrgOwnership(org.id, target));
      await reload();
      return 'Ownership transferred';
    });
  };

  return (
    <SettingsRow
      title="Transfer ownership"
      description="You'll stay in the workspace as an admin."
      below={
        <>
          <div className="flex gap-2">
            <Select
              aria-label="New owner"
              boxClassName="min-w-0"
              value={target}
              onChange={(event) => setTarget(event.target.value)}
            >
              <option value="">Select a member…</option>
              {choices}
            </Select>
            <Button disabled={action.pending.length > 0 || !target} onClick={transfer}>
              Transfer
            </Button>
          </div>
          <StatusLine {...action.statusAt('transfer')} />
        </>
      }
    />
  );
}

/**
 * The button needs the workspace's exact name, including case and spaces. The same text goes along
 * with the request, so the name is sent as the person typed it.
 */
function DeleteRow({ org, action }: Team) {
  const [typed, setTyped] = useState('');
  const confirm = useConfirm();
  const router = useRouter();

  const remove = async () => {
    const question = { title: 'Delete this workspace permanently?', text: 'This cannot be undone.', action: 'Delete' };
    if (!(await confirm.ask({ ...question, danger: true }))) return;
    await action.run('delete', 'Failed to delete workspace', async () => {
      // Awaited before anything changes here: if the deletion fails, the workspace stays in the
      // list and the person stays on this page with the message.
      await deleteOrg(org.id, typed);
      // Before a new list says so, which would tell the person that they are out of it.
      setOrgs((orgs) => orgs.filter(({ id }) => id !== org.id));
      // Leaves the settings last, as the workspace they belong to is gone.
      router.push('/dashboard');
    });
  };

  return (
    <SettingsRow
      title={<span className="text-danger-text">Delete workspace</span>}
      description={`This can't be undone. Type ${org.name} to confirm.`}
      below={
        <>
          <div className="flex gap-2">
            <Input
              aria-label="Name of the workspace to delete"
              autoComplete="off"
              spellCheck={false}
              placeholder={org.name}
              value={typed}
              onChange={(event) => setTyped(event.target.value)}
            />
            <Button variant="danger" disabled={action.pending.length > 0 || typed !== org.name} onClick={remove}>
              Delete workspace
            </Button>
          </div>
          <StatusLine {...action.statusAt('delete')} />
        </>
      }
    />
  );
}
