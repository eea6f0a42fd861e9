import type { IntegrationJob } from '../../common/rooms';
import type { RoomRow } from './room';

/**
 * One agent's work on its way into the integration branch. Its optional fields tell how far it is: it waits without any,
 * has a commit once it is pushed, and a run from when the integrator is told to merge it until it is in or left out.
 */
export interface Merge {
  sourceAgentId: string;
  sourceLabel: string;
  /** Who asked for it. */
  personId: string;
  /** Once it is pushed: the commit that is to be taken in, and its branch. */
  sourceSha?: string;
  sourceBranch?: string;
  /** The integrator's run that was told to merge it. Its further runs go on with that. */
  runId?: string;
  /** An older server has stored this in place of the run. */
  isMerging?: true;
}

/** How far a session is with bringing its agents' work together. */
export interface Integration {
  /** The first is under way, the others wait. */
  merges: Merge[];
  /** What the integrator hadn't merged when its run ended. It may have by the end of a later one. */
  leftOut: Merge[];
}

export function integrationOf({ integration_job }: RoomRow): Integration {
  const { status, queue, leftOut = [], ...first } = JSON.parse(integration_job ?? '{}');
  return { merges: status === 'running' ? [first, ...queue] : [], leftOut };
}

export const storedJob = ({ merges: [first, ...queue], leftOut }: Integration): string =>
  JSON.stringify({ status: first ? 'running' : 'idle', ...first, queue, leftOut });

export const shownJob = (text: string): IntegrationJob => {
  const { status, sourceAgentId, sourceLabel, queue }: IntegrationJob = JSON.parse(text);
  return {
    status,
    ...(sourceAgentId && { sourceAgentId, sourceLabel }),
    queue: queue.map((each) => ({ sourceAgentId: each.sourceAgentId, sourceLabel: each.sourceLabel })),
  };
};
