import { isIntegratorAgent } from '../../../common/message-kinds';
import type { PloveExtras } from '../../../common/room-events';
import type { RoomAgent } from '../../../common/rooms';
import { resolveAgentRunStatus } from '../live/agent-status';
import { parseAgentMentions } from './mentions';
import { canPloveWithRole } from './room-roles';
import type { RoomView } from './room-view';

/** What a person sends from an agent's chat. */
export interface Written {
  text: string;
  attachmentIds: string[];
  docIds?: string[];
}

/** One message to one agent; without an agent it is for the room. */
export interface Outgoing {
  agentId?: string;
  text: string;
  extras: PloveExtras;
}

/** The agents that an agent's chat can hand its last reply to. */
export const mentionableAgents = (agents: readonly RoomAgent[], currentId: string | null): RoomAgent[] =>
  agents.filter((agent) => agent.id !== currentId && agent.status !== 'stopped' && !isIntegratorAgent(agent));

type Room = Pick<RoomView, 'agents' | 'messages' | 'statusByAgent' | 'myRole' | 'controlMode' | 'drivingAgentIds'>;

const listed = (agents: readonly RoomAgent[], mark = '') => agents.map(({ label }) => mark + label).join(', ');

/**
 * Where a text written in an agent's chat goes: to that agent or, when it mentions others, with the agent's last reply to
 * those instead. A sentence says why it can't go anywhere.
 */
export function messagesFrom(
  { agents, messages, statusByAgent, myRole, controlMode, drivingAgentIds }: Room,
  currentId: string | null,
  { text, attachmentIds, docIds = [] }: Written,
): Outgoing[] | string {
  const attached = { attachmentIds, docIds };
  const others = mentionableAgents(agents, currentId);
  const mentioned = currentId === null ? { agentIds: [], text } : parseAgentMentions(text, others);
  const targets = others.filter(({ id }) => mentioned.agentIds.includes(id));
  if (currentId === null || targets.length === 0) return [{ agentId: currentId ?? undefined, text, extras: attached }];

  const files = attachmentIds.length > 0 ? '(attached files)' : docIds.length > 0 ? '(attached docs)' : '';
  const body = mentioned.text || files;
  if (!body) return `Add a message for ${listed(targets, '@')}`;

  const busy = targets.filter((agent) => resolveAgentRunStatus(agent, statusByAgent) === 'running');
  if (busy.length > 0) {
    const verb = busy.length === 1 ? 'is' : 'are';
    return `${listed(busy)} ${verb} still working — wait for the reply before handing off`;
  }
  const locked = targets.filter(
    ({ id }) => !canPloveWithRole({ role: myRole, controlMode, isDrivingAgent: drivingAgentIds.includes(id) }),
  );
  if (locked.length > 0) return `You can't message ${listed(locked)} right now`;

  const reply = messages.findLast(
    ({ agentId, role, status, content }) =>
      agentId === currentId && role === 'assistant' && status === 'done' && content.trim() !== '',
  );
  if (!reply) return 'No finished reply to hand off yet — wait for this agent to answer first';
  return targets.map(({ id }) => ({
    agentId: id,
    text: body,
    extras: {
      ...attached,
      space: { origin: 'agent', handoff: { agentId: currentId, messageId: reply.id } },
      echo: { agentId: currentId, content: text },
    },
  }));
}
