import { BellRing, Phone } from 'lucide-react';
import type { VoiceApprovalSettings } from '../../../common/api/accounts';
import { fetchVoiceApprovalSettings, updateVoiceApprovalSettings } from '../../api/profile';
import { Button } from '../../kit/button';
import { Input } from '../../kit/input';
import { LoadError } from '../../kit/load-error';
import { SettingsBlock, SettingsCard } from '../../kit/settings/settings-card';
import { RowIcon, SettingsRow } from '../../kit/settings/settings-row';
import { StatusLine } from '../../kit/settings/status-line';
import { StatusPill } from '../../kit/settings/status-pill';
import { Skeleton } from '../../kit/skeleton';
import { Switch } from '../../kit/switch';
import { useResource } from '../../lib/resource';
import { useActions } from '../../lib/use-action';
import { useRecordForm } from '../../state/record-form';
import { DraftNote } from '../drafts/draft-note';

const OPT_IN = 'Call me when a tool needs approval';

const formOf = (record: VoiceApprovalSettings | null) => ({
  phone: record?.phoneE164 ?? '',
  optIn: record?.optIn ?? false,
});

const calls = ({ optIn, callingConfigured }: VoiceApprovalSettings) => optIn && callingConfigured;

/** The number that is called when an agent waits for an approval. */
export function VoiceApprovalCard() {
  const stored = useResource('voice-approval', fetchVoiceApprovalSettings);
  const { run, pending, error, notice } = useActions<'save'>();
  const isSaving = pending.length > 0;
  const record = stored.data;
  const draft = useRecordForm({
    place: 'voice-approval',
    record,
    canChange: record !== null,
    formOf,
    texts: { phone: true },
    request: ({ phone, optIn }) =>
      updateVoiceApprovalSettings({ phoneE164: phone, optIn: optIn && phone.trim() !== '' }),
    recordIn: (answer: VoiceApprovalSettings) => answer,
    show: (answer) => stored.update(() => answer),
  });
  const { phone, optIn } = draft.value;

  const save = () =>
    run('save', 'Failed to save', async () => {
      const answer = await draft.save();
      return calls(answer)
        ? 'We’ll call this number when an agent needs tool approval.'
        : 'Saved. Approval calls are off.';
    });

  return (
    <SettingsCard
      title="Call me for approvals"
      description="When an agent pauses for a tool permission, Nuvra can call this number. Say approve or deny. The in-room button still works."
      action={
        record && (
          <StatusPill dot tone={calls(record) ? 'success' : 'muted'}>
            {calls(record) ? 'Calls on' : 'Calls off'}
          </StatusPill>
        )
      }
    >
      <SettingsRow
        icon={<RowIcon icon={Phone} />}
        title="Phone number"
        description="International format (E.164)."
        below={
          <Input
            type="tel"
            autoComplete="tel"
            aria-label="Phone (E.164)"
            placeholder="+14155550123"
            className="max-w-64 font-mono"
            disabled={!record}
            value={phone}
            onChange={({ target: { value } }) => draft.change({ phone: value, optIn: optIn || value.trim() !== '' })}
          />
        }
      />
      <SettingsRow icon={<RowIcon icon={BellRing} />} title={OPT_IN} description="Applies to every session you're in.">
        <Switch
          tone="success"
          label={OPT_IN}
          checked={optIn}
          disabled={!record}
          onChange={(next) => draft.change({ optIn: next })}
        />
      </SettingsRow>
      <SettingsBlock>
        <DraftNote draft={draft} what="Unsaved changes" />
        {stored.loading && <Skeleton className="h-4.5" />}
        {!record && stored.error && <LoadError message={stored.error} onRetry={stored.reload} />}
        {record?.callingConfigured && record.phoneE164 && !optIn && (
          <p className="text-sm text-warning-text">Number is saved but calls are off. Turn the switch on and Save.</p>
        )}
        {record && !record.callingConfigured && (
          <p className="text-sm text-warning-text">This server places no phone calls. Your number is only saved.</p>
        )}
        <div className="flex items-center gap-3">
          <StatusLine error={error} notice={notice} />
          <Button
            variant="primary"
            className="ml-auto"
            busy={isSaving}
            disabled={!record || draft.isOvertaken}
            onClick={save}
          >
            {isSaving ? 'Saving…' : 'Save phone'}
          </Button>
        </div>
      </SettingsBlock>
    </SettingsCard>
  );
}
