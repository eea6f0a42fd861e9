import { CalendarClock, LoaderCircle, Plus, Trash2 } from 'lucide-react';
import { useState } from 'react';
import type { AutomationTrigger } from '../../../../common/automations';
import { deleteAutomationTrigger, updateAutomationTrigger } from '../../../api/automations';
import { Button } from '../../../kit/button';
import { EmptyHint } from '../../../kit/empty-hint';
import { IconButton } from '../../../kit/icon-button';
import { Panel } from '../../../kit/panel';
import { SectionHeader } from '../../../kit/section-header';
import { RowIcon, SettingsRow } from '../../../kit/settings/settings-row';
import { StatusPill } from '../../../kit/settings/status-pill';
import { Switch } from '../../../kit/switch';
import { counted } from '../../../lib/counted';
import { TriggerFailurePill, TriggerIcon } from '../../../widgets/automations/automation-badges';
import { triggerSubtitle, triggerTitle } from '../../../widgets/automations/automation-labels';
import { TimeAgo } from '../../../widgets/automations/time-ago';
import { AutomationTriggerModal } from './trigger-modal';
import type { PanelProps } from './use-automation';

export function TriggersPanel({ orgId, ...props }: PanelProps & { orgId?: string }) {
  const { triggers, canManage } = props.snapshot;
  const [modal, setModal] = useState<{ trigger?: AutomationTrigger } | null>(null);
  return (
    <section>
      <SectionHeader
        icon={CalendarClock}
        title="Triggers"
        description="A trigger starts a run. You can mix schedules, integration events, and manual runs."
        actions={
          <Button size="sm" icon={Plus} disabled={!canManage} onClick={() => setModal({})}>
            Add trigger
          </Button>
        }
      />
      {triggers.length === 0 && <EmptyHint icon={CalendarClock} title="No triggers" />}
      <Panel className="divide-y divide-line empty:hidden">
        {triggers.map((trigger) => (
          <TriggerRow key={trigger.id} trigger={trigger} onEdit={() => setModal({ trigger })} {...props} />
        ))}
      </Panel>
      {modal && (
        <AutomationTriggerModal
          {...props}
          trigger={triggers.find(({ id }) => id === modal.trigger?.id) ?? modal.trigger}
          orgId={orgId}
          onClose={() => setModal(null)}
        />
      )}
    </section>
  );
}

function filterSummary({ kind, eventFilter, config }: AutomationTrigger): string {
  const conditions = (eventFilter?.all?.length ?? 0) + (eventFilter?.any?.length ?? 0);
  if (kind !== 'composio_event' || conditions === 0) return '';
  return (
    counted(conditions, 'event filter') + (config.concurrencyKey ? ' · replaces queued runs with the same key' : '')
  );
}

function TriggerRow({
  trigger,
  onEdit,
  snapshot,
  controls,
}: PanelProps & { trigger: AutomationTrigger; onEdit: () => void }) {
  const { id, kind, enabled, lastFiredAt, failure } = trigger;
  const { automation, canManage } = snapshot;
  const title = triggerTitle(trigger);
  const key = `trigger:${id}`;
  const isDeleting = controls.isBusy(`delete-${key}`);
  const isLocked = !canManage || isDeleting || controls.isBusy(key);
  const remove = async () => {
    if (!(await controls.confirm(`Delete the ${kind.replace('_', ' ')} trigger?`, 'Delete'))) return;
    await controls.act(`delete-${key}`, () => deleteAutomationTrigger(automation.id, id));
  };
  return (
    <SettingsRow
      icon={
        <RowIcon>
          <TriggerIcon kind={kind} size={16} />
        </RowIcon>
      }
      title={
        <div className="flex flex-wrap items-center gap-x-2">
          <span className="min-w-0 font-medium">{title}</span>
          {enabled && failure ? (
            <TriggerFailurePill trigger={trigger} />
          ) : (
            <StatusPill dot tone={enabled ? 'success' : 'muted'}>
              {enabled ? 'Enabled' : 'Disabled'}
            </StatusPill>
          )}
          <span className="text-xs text-faint">
            {lastFiredAt && <TimeAgo prefix="Last fired " time={lastFiredAt} />}
          </span>
        </div>
      }
      description={triggerSubtitle(trigger) || filterSummary(trigger)}
      below={failure && <p className="text-sm text-danger-text">{failure}</p>}
    >
      <Switch
        label={`${enabled ? 'Disable' : 'Enable'} ${title}`}
        checked={enabled}
        disabled={isLocked}
        onChange={(next) => controls.act(key, () => updateAutomationTrigger(automation.id, id, { enabled: next }))}
      />
      <Button size="sm" className="ml-1" disabled={!canManage} onClick={onEdit}>
        Edit
      </Button>
      <IconButton
        size="sm"
        icon={isDeleting ? LoaderCircle : Trash2}
        label="Delete trigger"
        danger
        aria-busy={isDeleting}
        className="aria-busy:*:animate-spin"
        disabled={isLocked}
        onClick={remove}
      />
    </SettingsRow>
  );
}
