import type { ShownAgentStatus } from './agent-status';

const TONES: Partial<Record<ShownAgentStatus, string>> = {
  running: 'animate-live bg-success',
  waiting: 'bg-warning',
  asking: 'bg-warning',
  planned: 'bg-warning',
  error: 'bg-danger',
  stopped: 'bg-line-strong',
};

/** The colour of the dot that stands for an agent's status. */
export const statusTone = (status: ShownAgentStatus): string => TONES[status] ?? 'bg-muted';
