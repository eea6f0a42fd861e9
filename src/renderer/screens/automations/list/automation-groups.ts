import { type AutomationListItem, isLiveRun } from '../../../../common/automations';
import { counted } from '../../../lib/counted';

export const AUTOMATION_GROUPS = ['Needs you', 'Active', 'Paused'] as const;

export const pendingOf = ({ approvals, openDrafts = 0 }: AutomationListItem): number => approvals.length + openDrafts;

export const hasLiveRun = ({ runs }: AutomationListItem): boolean => runs.some(({ status }) => isLiveRun(status));

export function automationGroupOf(item: AutomationListItem): (typeof AUTOMATION_GROUPS)[number] {
  if (pendingOf(item) > 0) return 'Needs you';
  return item.automation.enabled ? 'Active' : 'Paused';
}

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
