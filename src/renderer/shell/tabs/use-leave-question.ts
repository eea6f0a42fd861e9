import { useCallback, useEffect } from 'react';
import { desktop } from '../../api/platform';
import { splitHref } from '../../api/tab-nav';
import { useConfirm } from '../../kit/use-confirm';
import { leaveQuestion } from '../../kit/use-leave-guard';
import { dropHolds, lostByLeaving, onAtStake, onClosingHeld } from '../../lib/leaving';
import { type Tab, type TabsDispatch, type TabsState, tabHref, tabsReducer } from './tabs';

/** As long as it is the same, so is the screen. */
const screenOf = (tab?: Tab) => tab && `${splitHref(tabHref(tab)).pathname} ${tab.reloadKey}`;

/** Asks before a step of a tab, or the end of the window, takes away what can't be kept. */
export function useLeaveQuestion(move: TabsDispatch, current: () => TabsState): TabsDispatch {
  const { ask } = useConfirm();
  const dispatch = useCallback<TabsDispatch>(
    (action) => {
      const { tabs } = current();
      const next = tabsReducer(current(), action).tabs;
      const left = tabs.filter((tab) => screenOf(next.find(({ id }) => id === tab.id)) !== screenOf(tab));
      const lost = left.map(({ id }) => lostByLeaving(id)).find(Boolean);
      if (!lost) return move(action);
      void ask(leaveQuestion(lost)).then((leaves) => leaves && move(action));
    },
    [move, current, ask],
  );
  // Whoever quits is asked by the host.
  useEffect(() => onAtStake(desktop.reportAtStake), []);
  useEffect(
    () =>
      onClosingHeld(async () => {
        if (!(await ask(leaveQuestion(lostByLeaving())))) return;
        dropHolds();
        desktop.closeWindow();
      }),
    [ask],
  );
  return dispatch;
}
