/** Records of work, and how they stand. */

/** What the states of issues, runs and the like have in common, the most pressing first. */
export const STATES = {
  waiting: 'needs input',
  review: 'in review',
  running: 'running',
  queued: 'queued',
  draft: 'draft',
  failed: 'failed',
  done: 'done',
  /** An agent was only asked something. */
  answered: 'answered',
  /** It went into a branch of ours that is still to be merged itself. */
  part: 'merged into a branch in review',
  cancelled: 'cancelled',
  undone: 'undone since',
} as const;
export type State = keyof typeof STATES;

export const OPEN_STATES: State[] = ['waiting', 'review', 'running', 'queued', 'draft'];

export type RecordKind = 'issue' | 'pull request' | 'swarm' | 'agent run' | 'automation';
