import { WAITS_FOR_APPROVAL } from '../../../common/approval-modes';
import type { ShownAgentStatus } from '../live/agent-status';

const TEXTS: Record<ShownAgentStatus, string> = {
  idle: 'Idle',
  running: 'Working',
  waiting: WAITS_FOR_APPROVAL,
  asking: 'Asks a question',
  error: 'Error',
  stopped: 'Stopped',
};

/** What an agent is doing, for the list of those in a space. */
export const statusText = (status: ShownAgentStatus | undefined): string => (status && TEXTS[status]) ?? TEXTS.idle;
