import { Bot, Cloud, Cpu, Layers, ListChecks, type LucideIcon, Timer, Users } from 'lucide-react';
import { useCallback, useState } from 'react';
import { editOf, fingerprintsOf } from '../../../common/fingerprint';
import type { IssuePickupSettings } from '../../../common/issues';
import { fetchIssueSettings, updateIssueSettings } from '../../api/issues';
import { Button } from '../../kit/button';
import { Input } from '../../kit/input';
import { LoadError } from '../../kit/load-error';
import { SettingsCard } from '../../kit/settings/settings-card';
import { RowIcon, SettingsRow } from '../../kit/settings/settings-row';
import { StatusLine } from '../../kit/settings/status-line';
import { StatusPill } from '../../kit/settings/status-pill';
import { Switch } from '../../kit/switch';
import { cn } from '../../lib/cn';
import { useResource } from '../../lib/resource';
import { useAction } from '../../lib/use-action';
import { useRecordForm } from '../../state/record-form';
import { scopeOf } from '../../state/scope-of';
import { ChooseFirst, DraftNote } from '../../widgets/drafts/draft-note';
import { AgentBackendPicker } from '../../widgets/machines/agent-backend-picker';
import { RunTargetPicker } from '../../widgets/machines/run-target-picker';
import { useCloudBackends } from '../../widgets/machines/use-cloud-backends';
import { useRunMachines } from '../../widgets/machines/use-machines';
import { type PickupForm, pickupFormOf, pickupSettingsOf, toMinutes } from './pickup-form';

const MACHINES_POLL_MS = 30_000;

/** The workspace's defaults for new issues. Give it a `key` for each workspace: edits belong to one. */
export function IssuePickupCard({ orgId, canManage = true }: { orgId?: string; canManage?: boolean }) {
  const settings = useResource(scopeOf(orgId), (orgId) => fetchIssueSettings({ orgId }));
  const [savedMinutes, setSavedMinutes] = useState('');
  const draft = useRecordForm({
    place: `issue-pickup:${scopeOf(orgId)}`,
    record: settings.data,
    canChange: canManage && settings.data !== null,
    formOf: useCallback((held: IssuePickupSettings | null) => pickupFormOf(held, savedMinutes), [savedMinutes]),
    texts: false,
    async request(form, began, now) {
      const edit = editOf(now!, pickupSettingsOf(form), pickupSettingsOf(began));
      const answer = await updateIssueSettings({ ...now!, ...edit, editedFrom: fingerprintsOf(now!), orgId });
      setSavedMinutes(form.delayMinutes);
      return answer;
    },
    recordIn: (answer: IssuePickupSettings) => answer,
    show: (answer) => settings.update(() => answer),
    load: () => fetchIssueSettings({ orgId: scopeOf(orgId) }),
  });
  const form = draft.value;
  const { run, pending, error, notice } = useAction(null, 'Failed to save');
  const save = () => run(() => draft.save().then(() => 'Pickup settings saved'));

  return (
    <SettingsCard
      title="Automatic pickup"
      description="How long the headless agent waits before picking up a queued issue. Runs never create a session room."
      action={
        settings.data && (
          <StatusPill>
            {toMinutes(settings.data.defaultPickupDelayMs)} min · {settings.data.maxConcurrent} at a time
          </StatusPill>
        )
      }
    >
      <DraftNote draft={draft} what="Unsaved changes" className="px-4 py-3" />
      {/* What is changed before the settings are there would count as changed by somebody else. */}
      <fieldset disabled={!canManage || !settings.data} className="min-w-0 divide-y divide-line">
        <AgentRows orgId={orgId} form={form} onChange={draft.change} />
        <QueueRows form={form} onChange={draft.change} />
      </fieldset>
      {settings.error && !notice && (
        <div className="px-4 py-3">
          <LoadError message={settings.error} onRetry={settings.reload} />
        </div>
      )}
      {canManage && (
        <footer className="flex items-center gap-3 px-4 py-3">
          <StatusLine error={error} notice={notice} />
          <ChooseFirst isOvertaken={draft.isOvertaken} />
          <Button
            variant="primary"
            className="ml-auto"
            busy={pending}
            disabled={!settings.data || draft.isOvertaken}
            onClick={save}
          >
            {pending ? 'Saving…' : 'Save pickup'}
          </Button>
        </footer>
      )}
    </SettingsCard>
  );
}

interface RowsProps {
  form: PickupForm;
  onChange: (patch: Partial<PickupForm>) => void;
}

function AgentRows({ orgId, form, onChange }: RowsProps & { orgId?: string }) {
  const { options, error } = useCloudBackends(orgId);
  const machines = useRunMachines(orgId, MACHINES_POLL_MS);
  return (
    <>
      <SettingsRow
        icon={<RowIcon icon={Cpu} />}
        title="Default agent"
        description="Who picks up new issues. People can still choose another agent per issue."
        below={
          error ? (
            <StatusLine error={error} />
          ) : (
            <AgentBackendPicker
              options={options}
              value={form}
              onMachine={form.machineId !== null}
              machine={machines?.find(({ id }) => id === form.machineId)}
              onChange={onChange}
            />
          )
        }
      />
      <SettingsRow
        icon={<RowIcon icon={Cloud} />}
        title="Default place to run"
        description="The cloud, or one of your Machines (a computer or VM with the agent installed)."
        below={
          <RunTargetPicker
            machines={machines}
            backend={form.backend}
            value={form.machineId}
            onChange={(machineId) => onChange({ machineId })}
          />
        }
      />
    </>
  );
}

function QueueRows({ form, onChange }: RowsProps) {
  const switchRow = (field: 'autoStart' | 'allowAgentSpawn', icon: LucideIcon, title: string, description: string) => (
    <SettingsRow icon={<RowIcon icon={icon} />} title={title} description={description}>
      <Switch tone="success" label={title} checked={form[field]} onChange={(on) => onChange({ [field]: on })} />
    </SettingsRow>
  );
  const numberField = (
    field: 'delayMinutes' | 'maxConcurrent' | 'maxSpawnPerBatch',
    label: string,
    className?: string,
  ) => (
    <Input
      aria-label={label}
      inputMode="numeric"
      className={cn('w-20 text-right tabular-nums', className)}
      value={form[field]}
      onChange={(event) => onChange({ [field]: event.target.value })}
    />
  );
  return (
    <>
      {switchRow('autoStart', ListChecks, 'Queue on create', 'New issues go straight into the pickup queue.')}
      <SettingsRow
        icon={<RowIcon icon={Timer} />}
        title="Pickup delay"
        description="Minutes before a queued issue starts — time to edit or cancel."
      >
        <span className="relative">
          {numberField('delayMinutes', 'Delay (minutes)', 'pr-9')}
          <span className="pointer-events-none absolute top-1.75 right-2.5 text-sm text-muted">min</span>
        </span>
      </SettingsRow>
      <SettingsRow
        icon={<RowIcon icon={Layers} />}
        title="Max concurrent"
        description="Issues that can run at the same time."
      >
        {numberField('maxConcurrent', 'Max concurrent')}
      </SettingsRow>
      <SettingsRow
        icon={<RowIcon icon={Users} />}
        title="Max spawn per import batch"
        description="Cap on issues created from one import."
      >
        {numberField('maxSpawnPerBatch', 'Max spawn / import batch')}
      </SettingsRow>
      {switchRow(
        'allowAgentSpawn',
        Bot,
        'Allow agents to spawn room workers',
        'Agents can start helper workers inside a room.',
      )}
    </>
  );
}
