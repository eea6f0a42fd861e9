import { type FormEvent, useState } from 'react';
import { updateOrg } from '../../../api/orgs';
import { Button } from '../../../kit/button';
import { Field } from '../../../kit/field';
import { Input } from '../../../kit/input';
import { SettingsBlock, SettingsCard } from '../../../kit/settings/settings-card';
import { StatusLine } from '../../../kit/settings/status-line';
import { useMailEnabled } from '../../../widgets/invites/use-mail-enabled';
import type { Team } from './team';

export function TeamProfileCard({ org, canManage, action, setOrg }: Team) {
  const [name, setName] = useState(org.name);
  const [domains, setDomains] = useState(org.allowedDomains.join(', '));
  const mailEnabled = useMailEnabled();

  const save = (event: FormEvent) => {
    event.preventDefault();
    void action.run('profile', 'Failed to save', async () => {
      setOrg(await updateOrg(org.id, { name: name.trim(), allowedDomains: domains.split(/[\s,]+/).filter(Boolean) }));
      return 'Workspace settings saved';
    });
  };

  return (
    <form onSubmit={save}>
      <SettingsCard
        title="Workspace profile"
        description={
          canManage
            ? 'Shown to everyone in the workspace and on invite pages.'
            : 'Only owners and admins can change these.'
        }
      >
        <SettingsBlock>
          <Field label="Workspace name">
            {(control) => (
              <Input
                {...control}
                disabled={!canManage}
                value={name}
                onChange={(event) => setName(event.target.value)}
              />
            )}
          </Field>
          <Field
            label="Allowed email domains"
            hint={
              <>
                People who sign up with these email domains join the workspace automatically.
                {mailEnabled === false && (
                  <span className="block text-warning-text">
                    This server sends no email to confirm an address, so nobody can join this way.
                  </span>
                )}
              </>
            }
          >
            {(control) => (
              <Input
                {...control}
                disabled={!canManage}
                spellCheck={false}
                placeholder="example.com, example.org"
                value={domains}
                onChange={(event) => setDomains(event.target.value)}
              />
            )}
          </Field>
        </SettingsBlock>
        {canManage && (
          <SettingsBlock className="flex-row items-center py-3">
            <StatusLine {...action.statusAt('profile')} />
            <Button type="submit" variant="primary" className="ml-auto" disabled={action.pending !== null}>
              Save changes
            </Button>
          </SettingsBlock>
        )}
      </SettingsCard>
    </form>
  );
}
