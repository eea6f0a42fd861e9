import type { AgentStatus } from '../../../common/rooms';

const TONES: Partial<Record<AgentStatus, string>> = {
  running: 'animate-live bg-success',
  error: 'bg-danger',
  stopped: 'bg-line-strong',
};

/** The colour of the dot that stands for an agent's status. */
export const statusTone = (status: AgentStatus): string => TONES[status] ?? 'bg-muted';
