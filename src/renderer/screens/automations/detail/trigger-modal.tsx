import { ChevronRight } from 'lucide-react';
import { useMemo } from 'react';
import type { Automation, AutomationSnapshot, AutomationTrigger } from '../../../../common/automations';
import { addAutomationTrigger, updateAutomationTrigger } from '../../../api/automations';
import { MOD_KEY } from '../../../api/platform';
import { Button } from '../../../kit/button';
import { Dialog } from '../../../kit/dialog';
import { StatusLine } from '../../../kit/settings/status-line';
import { isSubmitKey } from '../../../lib/submit-key';
import { useAction } from '../../../lib/use-action';
import { useDraft } from '../../../state/drafts';
import { CheckboxRow } from '../../../widgets/automations/checkbox-row';
import { draftFromTrigger, triggerInputFromDraft } from '../../../widgets/automations/trigger/trigger-draft';
import { TriggerFields } from '../../../widgets/automations/trigger/trigger-fields';
import { TriggerKindPicker } from '../../../widgets/automations/trigger/trigger-kind-picker';
import { DraftNote } from '../../../widgets/drafts/draft-note';

interface Props {
  automation: Automation;
  /** Absent for a new one. A stored trigger keeps its kind. */
  trigger?: AutomationTrigger;
  orgId?: string;
  onClose: () => void;
  onSaved: (snapshot: AutomationSnapshot) => void;
}

export function AutomationTriggerModal({ automation, trigger, orgId, onClose, onSaved }: Props) {
  const start = useMemo(() => draftFromTrigger(trigger), [trigger]);
  const unsaved = useDraft(`automation:${automation.id}:trigger:${trigger?.id ?? 'new'}`, start);
  const { value: draft, change } = unsaved;
  const save = useAction(null, 'Failed to save trigger');
  const submit = () =>
    save.run(async () => {
      const { kind, ...fields } = triggerInputFromDraft(draft);
      const saved = trigger
        ? await updateAutomationTrigger(automation.id, trigger.id, fields)
        : await addAutomationTrigger(automation.id, { kind, ...fields });
      // Also when its writer has left meanwhile.
      unsaved.saved(draft);
      return saved;
    }, onSaved);

  const label = trigger ? 'Edit trigger' : 'Add trigger';
  const title = (
    <span className="flex items-center gap-1.5 whitespace-nowrap">
      <span className="truncate text-ui text-muted">{automation.name}</span>
      <ChevronRight size={14} strokeWidth={2} aria-hidden className="shrink-0 text-faint" />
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
      <Button variant="primary" busy={save.pending} disabled={unsaved.isOutdated} onClick={submit}>
        {save.pending ? 'Saving…' : trigger ? 'Save trigger' : 'Add trigger'}
      </Button>
    </>
  );
  return (
    <div
      onKeyDownCapture={(event) => {
        if (!isSubmitKey(event)) return;
        event.preventDefault();
        void submit();
      }}
    >
      <Dialog
        open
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
