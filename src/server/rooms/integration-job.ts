import type { IntegrationJob } from '../../common/rooms';
import type { RoomRow } from './room';

/** One agent's work on its way into the integration branch. */
interface Merge {
  sourceAgentId: string;
  sourceLabel: string;
  /** Who asked for it. */
  personId: string;
  /** Once it is pushed: the commit that is to be taken in, and its branch. */
  sourceSha?: string;
  sourceBranch?: string;
  /** The integrator's run that was told to merge it. Its further runs go on with that. */
  runId?: string;
}

/** What is stored beside what people see. */
export interface StoredJob extends IntegrationJob, Partial<Merge> {
  queue: Merge[];
  /** What the integrator hadn't merged when its run ended. It may have by the end of a later one. */
  leftOut?: Merge[];
  /** An older server has stored this in place of the run. */
  isMerging?: true;
}

export const IDLE: StoredJob = { status: 'idle', queue: [] };

export const mergeOf = ({ status: _status, queue: _queue, leftOut: _leftOut, ...merge }: StoredJob) => merge as Merge;

/** How far a session is with bringing its agents' work together. */
export const jobOf = (room: RoomRow): StoredJob => (room.integration_job ? JSON.parse(room.integration_job) : IDLE);

export const shownJob = (text: string): IntegrationJob => {
  const { status, sourceAgentId, sourceLabel, queue }: StoredJob = JSON.parse(text);
  return {
    status,
    ...(sourceAgentId && { sourceAgentId, sourceLabel }),
    queue: queue.map((each) => ({ sourceAgentId: each.sourceAgentId, sourceLabel: each.sourceLabel })),
  };
};
