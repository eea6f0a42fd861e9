import { useState } from 'react';
import { AGENT_BACKENDS, AGENT_TOOLS, type KeyProvider } from '../../../../common/agent-tools';
import type { ProviderKey } from '../../../../common/workspaces';
import { Button } from '../../../kit/button';
import { Form } from '../../../kit/form';
import { SettingsCard } from '../../../kit/settings/settings-card';
import { RowIcon, SettingsRow } from '../../../kit/settings/settings-row';
import { StatusLine } from '../../../kit/settings/status-line';
import { StatusPill } from '../../../kit/settings/status-pill';
import { useConfirm } from '../../../kit/use-confirm';
import { useActions } from '../../../lib/use-action';
import { type ModelProvider, ModelProviderLogo } from '../../../widgets/logos/model-provider-logo';
import { toolNames } from '../../../widgets/machines/agent-backends';
import { SecretInput } from '../secret-input';
import { isTeamSlot, type SlotState, slotRequests } from './key-slots';

const LOGOS: Record<KeyProvider, ModelProvider> = { cursor: 'cursor', anthropic: 'claude', openai: 'codex' };
const PLACEHOLDERS: Record<KeyProvider, string> = { cursor: 'key_…', anthropic: 'sk-ant-…', openai: 'sk-…' };
/** The tools that take a provider's key. */
const toolsWith = (provider: KeyProvider) =>
  toolNames(
    'and',
    AGENT_BACKENDS.filter((backend) => AGENT_TOOLS[backend].keys.some((each) => each === provider)),
  );
const USED_FOR: Record<KeyProvider, string> = {
  cursor: `${toolsWith('cursor')} cloud and local agents`,
  anthropic: `${toolsWith('anthropic')} agents, and Claude models`,
  openai: `${toolsWith('openai')} agents, and GPT models`,
};

interface Props {
  orgId: string;
  keys: ProviderKey[];
  /** Changes the list as it is when the answer comes: another slot may have been saved meanwhile. */
  onChange: (change: (keys: ProviderKey[]) => ProviderKey[]) => void;
}

/** The model keys that the workspace shares, and the person's own. */
export function WorkspaceKeysCard({ orgId, keys, onChange }: Props) {
  const shared = keys.filter(isTeamSlot);
  const own = keys.filter((slot) => !isTeamSlot(slot));
  const updateKey = (id: string, state: SlotState) =>
    onChange((current) => current.map((slot) => (slot.id === id ? { ...slot, ...state } : slot)));

  const card = (slots: ProviderKey[], title: string, description: string) => {
    const added = slots.filter(({ configured }) => configured).length;
    const pill = <StatusPill tone={added > 0 ? 'success' : 'muted'}>{`${added}/${slots.length} added`}</StatusPill>;
    return (
      slots.length > 0 && (
        <SettingsCard title={title} description={description} action={pill}>
          {slots.map((slot) => (
            <KeyRow key={slot.id} orgId={orgId} slot={slot} onChange={(state) => updateKey(slot.id, state)} />
          ))}
        </SettingsCard>
      )
    );
  };

  return (
    <>
      {card(
        shared,
        'Workspace keys',
        'Shared by everyone in the workspace. This page never shows a key, but whoever may run an agent with it can have that agent read it.',
      )}
      {shared.length > 0
        ? card(
            own,
            'Your keys',
            'Used by agents that you add, whoever writes to them, and by background work that you start.',
          )
        : card(
            own,
            'API keys',
            'Used by agents that you add, in team sessions too, and by background work that you start.',
          )}
    </>
  );
}

function KeyRow({ orgId, slot, onChange }: { orgId: string; slot: ProviderKey; onChange: (state: SlotState) => void }) {
  const { provider, label, configured, hint, canManage } = slot;
  const [draft, setDraft] = useState('');
  const { run, pending, error } = useActions<'key'>();
  const confirm = useConfirm();
  const busy = pending.length > 0;

  const save = () =>
    run('key', 'Failed to save key', async () => {
      onChange(await slotRequests(slot).store(orgId, draft.trim()));
      setDraft('');
    });
  const clear = async () => {
    if (!(await confirm.ask({ title: `Remove the ${label} key?`, action: 'Remove', danger: true }))) return;
    await run('key', 'Failed to clear key', async () => {
      await slotRequests(slot).clear(orgId);
      onChange({ configured: false, hint: null });
    });
  };

  const name = isTeamSlot(slot) ? `Workspace ${label} key` : `Your ${label} key`;
  return (
    <SettingsRow
      icon={
        <RowIcon>
          <ModelProviderLogo provider={LOGOS[provider]} size={18} />
        </RowIcon>
      }
      title={label}
      description={
        <>
          {USED_FOR[provider]}
          {configured && ' · '}
          {configured && <span className="font-mono">{hint || '••••'}</span>}
        </>
      }
      below={
        <>
          {canManage && (
            <Form className="flex flex-wrap gap-2" onSubmit={save}>
              <SecretInput
                aria-label={name}
                aria-invalid={error ? true : undefined}
                placeholder={configured ? 'Paste a new key to replace it' : PLACEHOLDERS[provider]}
                value={draft}
                onChange={(event) => setDraft(event.target.value)}
              />
              <Button type="submit" variant="primary" busy={busy} disabled={!draft.trim()}>
                {busy ? 'Saving…' : configured ? 'Replace' : 'Add key'}
              </Button>
              {configured && (
                <Button variant="danger" disabled={busy} onClick={clear}>
                  Remove
                </Button>
              )}
            </Form>
          )}
          <StatusLine error={error} />
        </>
      }
    >
      <StatusPill tone={configured ? 'success' : 'muted'} dot={configured}>
        {configured ? 'Connected' : 'Not added'}
      </StatusPill>
    </SettingsRow>
  );
}
