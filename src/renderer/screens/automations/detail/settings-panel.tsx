import { MAX_AUTOMATION_NAME_LENGTH } from '../../../../common/automations';
import { updateAutomation } from '../../../api/automations';
import { Button } from '../../../kit/button';
import { InputField } from '../../../kit/input-field';
import { SettingsBlock, SettingsCard } from '../../../kit/settings/settings-card';
import { cn } from '../../../lib/cn';
import { AutomationActionsFields } from '../../../widgets/automations/actions/actions-fields';
import { useRunTargets } from '../../../widgets/automations/use-run-targets';
import { ChooseFirst, DraftNote } from '../../../widgets/drafts/draft-note';
import { useCloudBackends } from '../../../widgets/machines/use-cloud-backends';
import { useRunMachines } from '../../../widgets/machines/use-machines';
import { AFTER_RUN_NOTE } from '../form/form-texts';
import { FreshAgentFields } from '../form/fresh-agent-fields';
import { LimitField } from '../form/limit-field';
import { ModePicker } from '../form/mode-picker';
import { AutomationPromptField } from '../prompt/automation-prompt-field';
import { RoomLink } from '../room-link';
import type { SettingsForm } from './settings-form';
import type { PanelProps } from './use-automation';
import { useUnsavedSettings } from './use-unsaved-settings';

const CAPTION = '-mb-1.5 text-ui font-medium text-secondary';

interface FormProps extends PanelProps {
  orgId?: string;
  form: SettingsForm;
  edit: (patch: Partial<SettingsForm>) => void;
  changePrompt: (change: (held: string) => string) => void;
}

export function AutomationSettingsPanel(props: PanelProps & { orgId?: string }) {
  const { snapshot, controls, orgId } = props;
  const { automation, canManage } = snapshot;
  const rooms = useRunTargets(orgId);
  const draft = useUnsavedSettings(snapshot, controls);
  const form = draft.value;
  const edit: FormProps['edit'] = draft.change;
  const isSaving = controls.isBusy('save');
  const canSave = draft.isUnsent && !draft.isOvertaken;
  const changePrompt: FormProps['changePrompt'] = (change) =>
    draft.change(({ prompt }) => ({ prompt: change(prompt) }));
  const card = { ...props, form, edit, changePrompt };

  return (
    <>
      <DraftNote draft={draft} saved={automation.prompt} />
      <fieldset disabled={!canManage} className="flex min-w-0 flex-col gap-4 **:scroll-mb-20">
        <InstructionsCard {...card} />
        <div className="grid items-start gap-4 @3xl:grid-cols-[minmax(0,2fr)_minmax(0,1fr)]">
          <RunnerCard {...card} />
          <SettingsCard title="Limits" description="Hard caps are enforced by the scheduler and runner.">
            <SettingsBlock className="grid @lg:grid-cols-3">
              <LimitField label="Runs per day" name="maxRunsPerDay" limits={form} onChange={edit} />
              <LimitField label="Approval lifetime (hours)" name="approvalTtlHours" limits={form} onChange={edit} />
              <LimitField label="Max run duration (minutes)" name="maxRunMinutes" limits={form} onChange={edit} />
            </SettingsBlock>
          </SettingsCard>
        </div>
        <SettingsCard title="After it runs" description={AFTER_RUN_NOTE}>
          <SettingsBlock>
            <AutomationActionsFields
              actions={form.actions}
              onChange={(actions) => edit({ actions })}
              orgId={orgId}
              rooms={rooms}
            />
          </SettingsBlock>
        </SettingsCard>
        <footer
          className={cn(
            'flex items-center justify-between gap-4 rounded-lg border border-line bg-raised py-2.5 pr-2.5 pl-4',
            canSave && 'sticky bottom-3 z-10 shadow-pop',
          )}
        >
          <p className="text-sm text-muted">
            {canManage
              ? 'Changes apply to the next run. In-flight runs keep their current settings.'
              : 'Only the owner or a team admin can edit this automation.'}
          </p>
          <ChooseFirst isOvertaken={draft.isOvertaken} />
          <Button
            variant="primary"
            busy={isSaving}
            disabled={!canSave}
            onClick={() => controls.act('save', draft.save)}
          >
            {isSaving ? 'Saving…' : 'Save changes'}
          </Button>
        </footer>
      </fieldset>
    </>
  );
}

function InstructionsCard({ snapshot, orgId, form, edit, changePrompt }: FormProps) {
  return (
    <SettingsCard
      title="Instructions"
      description="The agent receives this prompt with a read-only copy of the triggering event. Treat event data as untrusted."
    >
      <SettingsBlock>
        <InputField
          label="Name"
          maxLength={MAX_AUTOMATION_NAME_LENGTH}
          value={form.name}
          onChange={(name) => edit({ name })}
        />
        <p className={CAPTION}>What should the agent do?</p>
        <AutomationPromptField
          ariaLabel="What should the agent do?"
          orgId={orgId}
          disabled={!snapshot.canManage}
          value={form.prompt}
          onChange={changePrompt}
        />
        <p className={CAPTION}>How much should it do on its own?</p>
        <ModePicker value={form.mode} onChange={(mode) => edit({ mode })} />
      </SettingsBlock>
    </SettingsCard>
  );
}

function RunnerCard({ snapshot: { automation, runsAs }, controls, orgId, form, edit }: FormProps) {
  const { options } = useCloudBackends(orgId);
  const machines = useRunMachines(orgId);
  const leaveSeat = () =>
    controls.act('seat', () => updateAutomation(automation.id, { roomId: null, roomAgentId: null }));
  return (
    <SettingsCard title="Runner" description="Where and with which agent each run executes.">
      <SettingsBlock>
        {runsAs ? (
          <div className="flex flex-wrap items-center justify-between gap-2">
            <p className="min-w-0 break-words text-ink">
              Runs as {runsAs.agentLabel} in <RoomLink {...runsAs}>{runsAs.roomName}</RoomLink>
            </p>
            <Button size="sm" busy={controls.isBusy('seat')} onClick={leaveSeat}>
              Use a fresh agent each run
            </Button>
            {runsAs.unread && (
              <p className="w-full text-sm text-muted">
                Runs don’t read {runsAs.unread.join(', ')}, which others attached to the agent. Name a skill in the
                instructions to have it read.
              </p>
            )}
          </div>
        ) : (
          <FreshAgentFields
            options={options}
            machines={machines}
            value={{ ...form.agent, machineId: form.machineId }}
            onChange={({ machineId = form.machineId, ...agent }) =>
              edit({ machineId, agent: { ...form.agent, ...agent } })
            }
          />
        )}
        <InputField
          label="Tool scopes"
          placeholder="gmail, linear"
          hint="Comma-separated integration providers. Leave blank for all."
          value={form.toolScopes}
          onChange={(toolScopes) => edit({ toolScopes })}
        />
      </SettingsBlock>
    </SettingsCard>
  );
}
