import { useContext, useEffect } from 'react';
import { holdPage, TabIdContext } from '../lib/leaving';
import { type Question, useConfirm } from './use-confirm';

export const leaveQuestion = (lost: string): Question => ({
  title: 'Leave now?',
  text: lost,
  action: 'Leave',
  cancel: 'Stay',
  danger: true,
});

/**
 * For what can't be kept while its person is away: `lost` says what that is, and is "" when there is nothing. They are
 * asked before they leave the page or close the window, and by the answer, a guard for the layer that holds it.
 */
export function useLeaveGuard(lost: string) {
  const { ask } = useConfirm();
  const tabId = useContext(TabIdContext);
  useEffect(() => (lost ? holdPage({ tabId, lost }) : undefined), [lost, tabId]);
  return () => !lost || ask(leaveQuestion(lost));
}
