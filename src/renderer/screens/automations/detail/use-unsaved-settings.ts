import { useMemo } from 'react';
import type { AutomationSnapshot } from '../../../../common/automations';
import { fingerprintsOf } from '../../../../common/fingerprint';
import { updateAutomation } from '../../../api/automations';
import { useDraft } from '../../../state/drafts';
import { isDirty, patchOf, SAVED_FIELDS, storedForm } from './settings-form';
import type { AutomationControls } from './use-automation';

/** An automation's settings with this person's changes, for the form and for “Run now”. */
export function useUnsavedSettings({ automation, canManage }: AutomationSnapshot, controls: AutomationControls) {
  const stored = useMemo(() => storedForm(automation), [automation]);
  const draft = useDraft(`automation:${automation.id}`, stored);
  const form = draft.value;
  return {
    draft,
    isChanged: canManage && isDirty(form, stored),
    async save() {
      const editedFrom = { ...fingerprintsOf(automation, SAVED_FIELDS), ...draft.replaced };
      const answer = await updateAutomation(automation.id, { ...patchOf(form), editedFrom }).catch((failure) => {
        // Somebody else may have saved: their text is shown beside this one.
        void controls.reload();
        throw failure;
      });
      controls.show(answer);
      draft.saved(form, storedForm(answer.automation));
      return answer;
    },
  };
}
