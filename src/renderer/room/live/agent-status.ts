import { WAITS_FOR_APPROVAL } from '../../../common/approval-modes';
import type { ToolApprovalRequest } from '../../../common/chat';
import { type AgentStatus, isAwayLine, type RoomAgent } from '../../../common/rooms';

/** What an agent is shown as: whether its seat was stopped for good is told elsewhere. */
export type AgentRunStatus = Exclude<AgentStatus, 'stopped'>;

export interface AgentStatusUpdate {
  /** Absent when the room as a whole is meant. */
  agentId?: string;
  status: AgentStatus;
  detail?: string;
}

const STATUSES: readonly unknown[] = ['idle', 'running', 'error', 'stopped'] satisfies AgentStatus[];
const isStatus = (value: unknown): value is AgentStatus => STATUSES.includes(value);

/** Reads the event "agent-status", which comes with an agent's id or, for the whole room, without one. */
export function parseAgentStatus(first: string, second?: string | null, third?: string | null): AgentStatusUpdate {
  if (isStatus(first)) return { status: first, detail: second ?? undefined };
  return { agentId: first, status: isStatus(second) ? second : 'idle', detail: third ?? undefined };
}

/** A stopped seat stays stopped, whatever comes later. */
export function nextAgentStatus(current: AgentStatus, incoming: AgentStatus): AgentStatus {
  return current === 'stopped' ? 'stopped' : incoming;
}

export const runStatusOf = (status: AgentStatus): AgentRunStatus => (status === 'stopped' ? 'idle' : status);

/** The status to show for an agent: the latest one that was heard, else the one of its seat. */
export function resolveAgentRunStatus(
  agent: Pick<RoomAgent, 'id' | 'status'> | null | undefined,
  statusByAgent: Record<string, AgentRunStatus> = {},
): AgentRunStatus {
  if (!agent) return 'idle';
  return statusByAgent[agent.id] ?? runStatusOf(agent.status);
}

/**
 * "waiting" while one of its calls needs a person's approval, "offline" while its machine is away: it doesn't work then,
 * whatever its run says.
 */
export type ShownAgentStatus = AgentStatus | 'waiting' | 'offline' | 'asking' | 'planned';

/** What an agent wants from people. */
export const WISHES: Partial<Record<ShownAgentStatus, string>> = {
  waiting: WAITS_FOR_APPROVAL,
  asking: 'Asks a question',
  planned: 'Has a plan to approve',
};

/** What a room knows of its agents' work. */
export interface StatusSources {
  statusByAgent: Record<string, AgentRunStatus>;
  statusDetailByAgent: Record<string, string>;
  isLive: boolean;
  pendingApprovals: readonly Pick<ToolApprovalRequest, 'agentId'>[];
}

/** How an agent is shown wherever its state shows. */
export function shownAgentStatus(
  agent: Pick<RoomAgent, 'id' | 'status' | 'asks'>,
  room: StatusSources,
): ShownAgentStatus {
  if (agent.status === 'stopped') return 'stopped';
  if (room.pendingApprovals.some(({ agentId }) => agentId === agent.id)) return 'waiting';
  const status = resolveAgentRunStatus(agent, room.statusByAgent);
  // The offline copy doesn't know whether it still does.
  if (status === 'running' && !room.isLive) return 'idle';
  if (status === 'running' && isAwayLine(room.statusDetailByAgent[agent.id])) return 'offline';
  if (status !== 'idle' || !agent.asks) return status;
  return agent.asks === 'plan' ? 'planned' : 'asking';
}
