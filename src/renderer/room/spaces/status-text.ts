import type { AgentStatus } from '../../../common/rooms';

const TEXTS: Record<AgentStatus, string> = { idle: 'Idle', running: 'Working', error: 'Error', stopped: 'Stopped' };

/** What an agent is doing, for the list of those in a space. */
export const statusText = (status: AgentStatus | undefined): string => (status && TEXTS[status]) ?? TEXTS.idle;
