import { Box, KeyRound } from 'lucide-react';
import { useState } from 'react';
import { AGENT_BACKENDS, isCliBackend } from '../../../common/agent-tools';
import type { SandboxAccount } from '../../../common/api/keys';
import {
  clearSandboxAccountKey,
  fetchSandboxAccount,
  saveSandboxAccountKey,
  setSandboxAccountEnabled,
} from '../../api/keys';
import { Button } from '../../kit/button';
import { Form } from '../../kit/form';
import { Input } from '../../kit/input';
import { SettingsCard } from '../../kit/settings/settings-card';
import { RowIcon, SettingsRow } from '../../kit/settings/settings-row';
import { StatusLine } from '../../kit/settings/status-line';
import { StatusPill } from '../../kit/settings/status-pill';
import { Switch } from '../../kit/switch';
import { useConfirm } from '../../kit/use-confirm';
import { useActions } from '../../lib/use-action';
import { useRefreshed } from '../../lib/use-refreshed';
import { useCanManageOrg } from '../../state/orgs-store';
import { toolNames } from '../../widgets/machines/agent-backends';
import { CardLoading } from './card-loading';
import { SecretInput } from './secret-input';

/** Whether cloud agents run on the workspace's own account at the sandbox provider. */
export function CloudSandboxCard({ orgId }: { orgId?: string }) {
  const canManage = useCanManageOrg(orgId ?? '');
  const account = useRefreshed(orgId ?? 'personal', () => fetchSandboxAccount(orgId), canManage);
  const { data } = account;
  return (
    <SettingsCard
      title="Sandbox provider"
      description={`Where cloud ${toolNames('and', AGENT_BACKENDS.filter(isCliBackend))} agents run. By default they use Nuvra's sandboxes and count against your plan's sandbox minutes.`}
      action={
        data && (
          <StatusPill dot tone={data.enabled ? 'accent' : 'muted'}>
            {data.enabled ? 'Your Blaxel account' : 'Nuvra sandboxes'}
          </StatusPill>
        )
      }
    >
      {data ? (
        <AccountRows orgId={orgId} account={data} onChange={(next) => account.update(() => next)} />
      ) : (
        <CardLoading resource={account} />
      )}
    </SettingsCard>
  );
}

interface RowsProps {
  orgId?: string;
  account: SandboxAccount;
  onChange: (account: SandboxAccount) => void;
}

function AccountRows({ orgId, account, onChange }: RowsProps) {
  const { configured, enabled, canManage, hint = '', unavailable } = account;
  const [slug, setSlug] = useState('');
  const [apiKey, setApiKey] = useState('');
  const action = useActions<'save' | 'clear' | 'toggle'>();
  const confirm = useConfirm();
  const busy = action.pending.length > 0;
  const owner = orgId ? "the workspace's" : 'your';
  const label = `Use ${owner} own Blaxel account`;

  const run = (kind: 'save' | 'clear' | 'toggle', request: () => Promise<SandboxAccount>) =>
    action.run(kind, 'Request failed', request, onChange);
  const save = () =>
    run('save', async () => {
      const saved = await saveSandboxAccountKey(orgId, { apiKey: apiKey.trim(), workspace: slug.trim() });
      setSlug('');
      setApiKey('');
      return saved;
    });
  const clear = async () => {
    const text = "Cloud agents will switch back to Nuvra's sandboxes.";
    if (await confirm.ask({ title: 'Remove the Blaxel key?', text, action: 'Remove', danger: true })) {
      await run('clear', () => clearSandboxAccountKey(orgId));
    }
  };

  const toggleError = action.statusAt('toggle').error;
  return (
    <>
      <SettingsRow
        icon={<RowIcon icon={Box} />}
        title={label}
        description={
          unavailable ||
          (enabled
            ? `On — agents run and bill only on ${owner} Blaxel account. No Nuvra sandbox minutes or limits.`
            : "Off — agents run on Nuvra's sandboxes.")
        }
        below={toggleError && <StatusLine error={toggleError} />}
      >
        <span className="flex" title={configured ? undefined : 'Add a Blaxel key below first'}>
          <Switch
            tone="success"
            label={label}
            checked={enabled}
            disabled={!canManage || busy || (!enabled && !configured)}
            onChange={(next) => run('toggle', () => setSandboxAccountEnabled(orgId, next))}
          />
        </span>
      </SettingsRow>
      <SettingsRow
        icon={<RowIcon icon={KeyRound} />}
        title="Blaxel API key"
        description={configured ? `Saved ${hint}` : 'Not added yet'}
        below={
          <>
            {canManage ? (
              <Form className="flex flex-wrap gap-2" onSubmit={save}>
                <Input
                  aria-label="Workspace slug"
                  placeholder="Workspace slug"
                  autoComplete="off"
                  spellCheck={false}
                  className="w-40 font-mono"
                  value={slug}
                  onChange={(event) => setSlug(event.target.value)}
                />
                <SecretInput
                  aria-label="Blaxel API key"
                  placeholder={configured ? 'Replace key…' : 'Blaxel API key'}
                  value={apiKey}
                  onChange={(event) => setApiKey(event.target.value)}
                />
                <Button
                  type="submit"
                  variant="primary"
                  busy={action.pending.includes('save')}
                  disabled={busy || !slug.trim() || !apiKey.trim()}
                >
                  {action.pending.includes('save') ? 'Verifying…' : configured ? 'Replace' : 'Add'}
                </Button>
                {configured && (
                  <Button variant="danger" disabled={busy} onClick={clear}>
                    Remove
                  </Button>
                )}
              </Form>
            ) : (
              <p className="text-sm text-muted">Only workspace admins can change this.</p>
            )}
            <StatusLine error={action.statusAt('save').error || action.statusAt('clear').error} />
            <p className="text-sm text-muted">
              Create a key in the Blaxel console under Workspace settings → API keys. Nuvra checks it with Blaxel before
              saving and stores it encrypted.
            </p>
          </>
        }
      >
        <StatusPill tone={configured ? 'success' : 'muted'}>{configured ? 'Added' : 'Missing'}</StatusPill>
      </SettingsRow>
    </>
  );
}
