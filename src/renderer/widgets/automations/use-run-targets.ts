import { fetchAutomationRunTargets } from '../../api/automations';
import { useResource } from '../../lib/resource';

/** The rooms in which an automation can run or post. Without an id, those of the personal workspace. */
export const useRunTargets = (orgId?: string) => useResource(orgId ?? '', fetchAutomationRunTargets);
