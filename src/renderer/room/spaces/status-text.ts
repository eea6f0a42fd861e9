import { type ShownAgentStatus, WISHES } from '../live/agent-status';

const TEXTS: Partial<Record<ShownAgentStatus, string>> = {
  ...WISHES,
  running: 'Working',
  error: 'Error',
  stopped: 'Stopped',
};

/** What an agent is doing, for the list of those in a space. */
export const statusText = (status: ShownAgentStatus | undefined): string => (status && TEXTS[status]) ?? 'Idle';
