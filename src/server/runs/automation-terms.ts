import type { AutomationMode } from '../../common/automations';
import type { RunOriginName, RunRow } from './run';

/** A skill in the revision that a run reads. */
export interface PinnedSkill {
  id: string;
  revision: number;
}

/** What holds for a run that an automation started, on a fresh agent or a room's. Fixed when the run begins. */
export interface AutomationTerms {
  id: string;
  name: string;
  /** The automation's run, which is several runs of an agent when approvals come between. */
  runId: string;
  mode: AutomationMode;
  /** Empty for all. */
  providers: string[];
  /** What its instructions name. */
  skills?: PinnedSkill[];
  /** Others have spoken to the session's agent, so it has a conversation of its own for this. */
  isApart?: boolean;
  files: { id: string; name: string }[];
  /** What the team's memory is searched for. */
  memoryQuery: string;
}

export const automationOf = (run: Pick<RunRow, 'details'> | undefined): AutomationTerms | undefined =>
  JSON.parse(run?.details ?? '{}').automation;

/** The origin, but that an automation's run counts as such in a room too. */
export const purposeOf = (run: RunRow): RunOriginName => (automationOf(run) ? 'automation' : run.origin);

/** Whether its mode keeps the run from something, so that its tool must ask before it acts. */
export const isRestricted = (run: RunRow): boolean => (automationOf(run)?.mode ?? 'auto') !== 'auto';
