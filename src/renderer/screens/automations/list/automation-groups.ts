import { type AutomationListItem, isLiveRun } from '../../../../common/automations';
import { counted } from '../../../lib/counted';

export type ListEntry =
  { key: string; count: number } | { key: string; item: AutomationListItem; isFirst: boolean; isLast: boolean };

const GROUPS = ['Needs you', 'Active', 'Paused'] as const;

export const pendingOf = ({ approvals, openDrafts = 0 }: AutomationListItem): number => approvals.length + openDrafts;

export const hasLiveRun = ({ runs }: AutomationListItem): boolean => runs.some(({ status }) => isLiveRun(status));

function groupOf(item: AutomationListItem): (typeof GROUPS)[number] {
  if (pendingOf(item) > 0) return 'Needs you';
  return item.automation.enabled ? 'Active' : 'Paused';
}

/** Each group's heading, followed by its automations in the server's order. */
export const listEntries = (items: AutomationListItem[]): ListEntry[] =>
  GROUPS.flatMap((label): ListEntry[] => {
    const rows = items
      .filter((item) => groupOf(item) === label)
      .map((item, at, all) => ({ key: item.automation.id, item, isFirst: at === 0, isLast: at === all.length - 1 }));
    return rows.length > 0 ? [{ key: label, count: rows.length }, ...rows] : [];
  });

export function automationsSummary(items: AutomationListItem[]): string {
  const live = items.filter(hasLiveRun).length;
  const pending = items.reduce((sum, item) => sum + pendingOf(item), 0);
  return [
    items.length > 0 && counted(items.length, 'automation'),
    live > 0 && `${live} running`,
    pending > 0 && `${pending} waiting for you`,
  ]
    .filter(Boolean)
    .join(' · ');
}
