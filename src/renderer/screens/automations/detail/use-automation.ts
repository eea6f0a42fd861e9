import type { AutomationSnapshot } from '../../../../common/automations';
import type { ActionDraft } from '../../../../common/chat';
import { fetchAutomation } from '../../../api/automations';
import { useConfirm } from '../../../kit/use-confirm';
import { useResource } from '../../../lib/resource';
import { useActions } from '../../../lib/use-action';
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
  const { run, pending, error, setError } = useActions(id);
  const confirm = useConfirm();
  const show = (snapshot: AutomationSnapshot) => resource.update(() => snapshot);

  const controls = {
    error,
    dismissError: () => setError(''),
    isBusy: (key: string) => pending.includes(key),
    show,
    reload: resource.reload,
    load: () => fetchAutomation(id),
    confirm: (title: string, action: string, more: { text?: string; cancel?: string } = {}) =>
      confirm.ask({ title, action, danger: true, ...more }),
    /** Makes the request of the control `key`, shows the snapshot that it answers, and its failure in the error line. */
    act: (key: string, request: () => Promise<AutomationSnapshot | undefined>, onDone?: () => void) =>
      run(key, 'Action failed', request, (answer) => {
        if (answer) show(answer);
        onDone?.();
      }),
    showDraft(draft: ActionDraft) {
      resource.update((held) => held && withDraft(held, draft));
      // The counts of the runs are the server's.
      void resource.reload();
    },
  };
  return { resource, controls };
}
