import { ChevronRight } from 'lucide-react';
import type { AutomationSnapshot, AutomationTrigger } from '../../../../common/automations';
import { addAutomationTrigger, updateAutomationTrigger } from '../../../api/automations';
import { MOD_KEY } from '../../../api/platform';
import { Button } from '../../../kit/button';
import { Dialog } from '../../../kit/dialog';
import { StatusLine } from '../../../kit/settings/status-line';
import { onSubmitKey } from '../../../lib/submit-key';
import { useAction } from '../../../lib/use-action';
import { useRecordForm } from '../../../state/record-form';
import { CheckboxRow } from '../../../widgets/automations/checkbox-row';
import {
  draftFromTrigger,
  TRIGGER_TEXTS,
  triggerEdit,
  triggerInputFromDraft,
} from '../../../widgets/automations/trigger/trigger-draft';
import { TriggerFields } from '../../../widgets/automations/trigger/trigger-fields';
import { TriggerKindPicker } from '../../../widgets/automations/trigger/trigger-kind-picker';
import { DraftNote } from '../../../widgets/drafts/draft-note';
import type { PanelProps } from './use-automation';

interface Props extends PanelProps {
  /** Absent for a new one. A stored trigger keeps its kind. */
  trigger?: AutomationTrigger;
  orgId?: string;
  onClose: () => void;
}

const formOf = (trigger?: AutomationTrigger) => draftFromTrigger(trigger);

export function AutomationTriggerModal({ snapshot, controls, trigger, orgId, onClose }: Props) {
  const { automation } = snapshot;
  const unsaved = useRecordForm({
    place: `automation:${automation.id}:${trigger ? `trigger:${trigger.id}` : 'new:trigger'}`,
    record: trigger,
    canChange: snapshot.canManage,
    formOf,
    texts: TRIGGER_TEXTS,
    request: (draft, began, stored) =>
      stored
        ? updateAutomationTrigger(automation.id, stored.id, triggerEdit(stored, draft, began))
        : addAutomationTrigger(automation.id, triggerInputFromDraft(draft)),
    recordIn: ({ triggers }: AutomationSnapshot) => triggers.find(({ id }) => id === trigger?.id),
    ...controls,
  });
  const { value: draft, change } = unsaved;
  const save = useAction(null, 'Failed to save trigger');
  const submit = () => save.run(unsaved.save, onClose);

  const label = trigger ? 'Edit trigger' : 'Add trigger';
  const title = (
    <span className="flex items-center gap-1.5 whitespace-nowrap">
      <span className="truncate text-ui text-muted">{automation.name}</span>
      <ChevronRight size={14} strokeWidth={2} className="shrink-0 text-faint" />
      {label}
    </span>
  );
  const footer = (
    <>
      <StatusLine error={save.error} className="w-full" />
      <span className="mr-auto self-center text-xs text-faint">{MOD_KEY}↵ to save</span>
      <Button disabled={save.pending} onClick={onClose}>
        Cancel
      </Button>
      <Button variant="primary" busy={save.pending} disabled={unsaved.isOvertaken} onClick={submit}>
        {save.pending ? 'Saving…' : trigger ? 'Save trigger' : 'Add trigger'}
      </Button>
    </>
  );
  return (
    <div onKeyDownCapture={onSubmitKey(submit)}>
      <Dialog
        open
        isQuestion
        onClose={save.pending ? undefined : onClose}
        label={label}
        title={title}
        footer={footer}
        className="w-[min(680px,calc(100vw-32px))]"
      >
        <div className="@container flex flex-col gap-4">
          <DraftNote draft={unsaved} />
          {!trigger && <TriggerKindPicker value={draft.kind} onChange={(kind) => change({ kind })} />}
          <TriggerFields draft={draft} onChange={change} orgId={orgId} />
          <CheckboxRow checked={draft.enabled} onChange={(enabled) => change({ enabled })}>
            Trigger enabled
          </CheckboxRow>
        </div>
      </Dialog>
    </div>
  );
}
