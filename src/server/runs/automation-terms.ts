import type { AutomationMode } from '../../common/automations';
import type { RunOriginName, RunRow } from './run';

/** What holds for a run that an automation started, on a fresh agent or a room's. Fixed when the run begins. */
export interface AutomationTerms {
  id: string;
  name: string;
  /** The automation's run, which is several runs of an agent when approvals come between. */
  runId: string;
  mode: AutomationMode;
  /** Empty for all. */
  providers: string[];
  /** Whether its instructions were written by the person as whom it runs. */
  hasOwnOrders: boolean;
  /** What its instructions name. */
  skillIds: string[];
  files: { id: string; name: string }[];
  /** What the team's memory is searched for; null where the conversation has had it. */
  memoryQuery: string | null;
}

export const automationOf = (run: Pick<RunRow, 'details'> | undefined): AutomationTerms | undefined =>
  JSON.parse(run?.details ?? '{}').automation;

/** The origin, but that an automation's run counts as such in a room too. */
export const purposeOf = (run: RunRow): RunOriginName => (automationOf(run) ? 'automation' : run.origin);

/** Whether its mode keeps the run from something, so that its tool must ask before it acts. */
export const isRestricted = (run: RunRow): boolean => (automationOf(run)?.mode ?? 'auto') !== 'auto';
