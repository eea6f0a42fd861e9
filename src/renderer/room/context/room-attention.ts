import type { ToolApprovalRequest } from '../../../common/chat';
import type { ReviewPing, RoomAgent } from '../../../common/rooms';
import { type ShownAgentStatus, type StatusSources, shownAgentStatus } from '../live/agent-status';
import type { RoomSocketState } from '../live/room-state';

/** The one thing that a room wants from its people right now. */
export interface RoomAttention {
  kind: 'approval' | 'question' | 'plan' | 'ping' | 'error' | 'drive' | 'running' | 'unread';
  label: string;
  count?: number;
}

export interface AttentionSources extends StatusSources {
  agents: readonly RoomAgent[];
  pendingApprovals: readonly ToolApprovalRequest[];
  /** Only what concerns the person. */
  openPings: readonly ReviewPing[];
  agentError: string;
  errorByAgent: Readonly<Record<string, string>>;
  /** Somebody asks this person for control. */
  pendingDrive: boolean;
  unreadCount: number;
}

type Sources = StatusSources & Pick<RoomSocketState, 'errorByAgent' | 'pendingRequests' | 'agents'>;

/** Whoever asked first comes first. */
const idsOf = (status: ShownAgentStatus, room: StatusSources & Pick<AttentionSources, 'agents'>) =>
  room.agents
    .filter((agent) => shownAgentStatus(agent, room) === status)
    .sort((a, b) => (a.askedAt ?? 0) - (b.askedAt ?? 0))
    .map(({ id }) => id);

/** The agents that it is about. Of those that wait for a person, whoever waits longest comes first. */
export function agentsOf({ kind }: RoomAttention, room: Sources): RoomAgent[] {
  const ids = {
    approval: () => room.pendingApprovals.map(({ agentId }) => agentId),
    question: () => idsOf('asking', room),
    plan: () => idsOf('planned', room),
    error: () => Object.keys(room.errorByAgent).filter((id) => room.errorByAgent[id]),
    drive: () => room.pendingRequests.map(({ agentId }) => agentId),
    running: () => idsOf('running', room),
    ping: () => [],
    unread: () => [],
  }[kind]();
  return [...new Set(ids)].flatMap((id) => room.agents.find((agent) => agent.id === id) ?? []);
}

const counted = (kind: RoomAttention['kind'], one: string, count: number): RoomAttention => ({
  kind,
  label: count === 1 ? one : `${one}s`,
  count,
});

export function computeRoomAttention(room: AttentionSources): RoomAttention | null {
  if (room.pendingApprovals.length > 0) return counted('approval', 'Approval', room.pendingApprovals.length);
  const asking = idsOf('asking', room).length;
  if (asking > 0) return counted('question', 'Question', asking);
  const planned = idsOf('planned', room).length;
  if (planned > 0) return counted('plan', 'Plan', planned);
  if (room.openPings.length > 0) return counted('ping', 'Review ping', room.openPings.length);
  if (room.agentError || Object.values(room.errorByAgent).some(Boolean)) return { kind: 'error', label: 'Error' };
  if (room.pendingDrive) return { kind: 'drive', label: 'Drive request' };
  if (idsOf('running', room).length > 0) return { kind: 'running', label: 'Running' };
  return room.unreadCount > 0 ? counted('unread', 'New message', room.unreadCount) : null;
}
