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

/** How people read of each kind, of a finished one and of how it ended, and where all of them are. */
export const WORDS = {
  issue: { label: 'Issue', done: 'Issue done', ended: 'done', screen: '/issues' },
  'pull request': { label: 'Pull request', done: 'Merged', ended: 'merged', screen: '/issues' },
  swarm: { label: 'Swarm', done: 'Swarm done', ended: 'finished', screen: '/swarms' },
  'agent run': { label: 'Agent run', done: 'Agent run', ended: 'finished', screen: '/dashboard' },
  automation: { label: 'Automation run', done: 'Automation', ended: 'completed', screen: '/automations' },
};
export type RecordKind = keyof typeof WORDS;

/** What somebody may ask for. "work" is what people have filed or started. */
export type ListName = 'news' | 'done' | 'undone' | 'failed' | 'running' | 'open' | 'waiting' | 'work';
