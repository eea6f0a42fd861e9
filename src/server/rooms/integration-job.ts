import type { IntegrationJob } from '../../common/rooms';

/** The stored job: who asked for it, beside what people see. */
export interface StoredJob extends IntegrationJob {
  personId?: string;
  /** The integrator is at it; until then what it does is something else. */
  isMerging?: true;
  /** Whether the integrator has merged something that couldn't be pushed or offered. Absent where nobody knows. */
  isOwed?: boolean;
  /** The commit that it is to take in. */
  sourceSha?: string;
  queue: (IntegrationJob['queue'][number] & { personId: string })[];
}

export const shownJob = (text: string): IntegrationJob => {
  const { status, sourceAgentId, sourceLabel, queue }: StoredJob = JSON.parse(text);
  return {
    status,
    ...(sourceAgentId && { sourceAgentId, sourceLabel }),
    queue: queue.map((each) => ({ sourceAgentId: each.sourceAgentId, sourceLabel: each.sourceLabel })),
  };
};
