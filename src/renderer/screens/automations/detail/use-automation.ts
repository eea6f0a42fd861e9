import { useState } from 'react';
import type { AutomationSnapshot } from '../../../../common/automations';
import type { ActionDraft } from '../../../../common/chat';
import { fetchAutomation } from '../../../api/automations';
import { useConfirm } from '../../../kit/use-confirm';
import { failureText, useAnswersFor, useResource } from '../../../lib/resource';
import { useDraftName } from '../../../state/drafts';
import { withDraft } from '../run/run-drafts';

export const POLL_MS = 5000;

export type AutomationControls = ReturnType<typeof useAutomation>['controls'];

/** What the header and each tab are given. */
export interface PanelProps {
  snapshot: AutomationSnapshot;
  controls: AutomationControls;
}

/** An automation's snapshot, kept fresh, and the way in which its page changes it. */
export function useAutomation(id: string) {
  const resource = useResource(id, fetchAutomation, { every: POLL_MS });
  useDraftName(`automation:${id}`, resource.data?.automation.name);
  const [busy, setBusy] = useState<string[]>([]);
  const [error, setError] = useState('');
  const answersFor = useAnswersFor(id);
  const confirm = useConfirm();
  const show = (snapshot: AutomationSnapshot) => resource.update(() => snapshot);

  const controls = {
    error,
    dismissError: () => setError(''),
    isBusy: (key: string) => busy.includes(key),
    show,
    reload: resource.reload,
    load: () => fetchAutomation(id),
    confirm: (title: string, action: string, more: { text?: string; cancel?: string } = {}) =>
      confirm.ask({ title, action, danger: true, ...more }),
    /** Makes the request of the control `key`, shows the snapshot that it answers, and its failure in the error line. */
    async act(key: string, request: () => Promise<AutomationSnapshot | undefined>, onDone?: () => void) {
      setError('');
      setBusy((held) => [...held, key]);
      await answersFor(request, (answer) => {
        if (answer) show(answer);
        onDone?.();
      }).catch((failure) => setError(failureText(failure, 'Action failed')));
      setBusy((held) => held.filter((each) => each !== key));
    },
    showDraft(draft: ActionDraft) {
      resource.update((held) => held && withDraft(held, draft));
      // The counts of the runs are the server's.
      void resource.reload();
    },
  };
  return { resource, controls, dialog: confirm.dialog };
}
