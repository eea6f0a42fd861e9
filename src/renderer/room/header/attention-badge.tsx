/*
 * Turns the room's current attention into a small coloured pill, or nothing if there is none. The
 * agents behind it decide its form: with at least one, the pill is a button that opens the first
 * agent's chat, otherwise a plain badge. The hover text is put together separately and can name
 * all agents concerned.
 */
import type { RoomAgent } from '../../../common/rooms';
import { Badge } from '../../kit/badge';
import { cn } from '../../lib/cn';
import { agentsOf, type RoomAttention } from '../context/room-attention';
import { type RoomContextValue, useRoomContext } from '../context/room-context';
import { useRoomNavigation } from '../side-panel/use-room-navigation';

/** Five kinds wait for a person; the stronger the line, the sooner. */
const TONE: Record<RoomAttention['kind'], string> = {
  approval: 'border-warning bg-warning-soft text-warning-text',
  question: 'border-warning bg-warning-soft text-warning-text',
  plan: 'border-warning bg-warning-soft text-warning-text',
  ping: 'border-warning-line bg-warning-soft text-warning-text',
  error: 'border-danger-line bg-danger-soft text-danger-text',
  drive: 'border-warning-line/50 bg-warning-soft text-warning-text',
  running: 'border-success-line bg-success-soft text-success-text',
  unread: 'border-accent-line bg-accent-soft text-accent-text',
};

/**
 * The two fields that the hover text needs beyond the agents, so `titleOf` doesn't depend on the
 * whole context.
 */
type Titled = Pick<RoomContextValue, 'errorByAgent' | 'pendingRequests'>;

/** What a room wants from its people right now. What is about an agent leads to its chat. */
export function AttentionBadge() {
  const room = useRoomContext();
  const { selectAgent } = useRoomNavigation();
  const { attention } = room;
  if (!attention) return null;
  const { kind, label, count } = attention;
  const agents = agentsOf(attention, room);
  // The pill has room for one agent, so the first is named and opened, while the title lists the
  // rest.
  const [first] = agents;
  const title = titleOf(kind, agents, room);
  // The title sits on the badge just when no button wraps it, otherwise the button carries it. A
  // count of zero or none is left out.
  const badge = (
    <Badge title={first ? undefined : title} className={cn('border', TONE[kind])}>
      {kind === 'running' && <span aria-hidden className="size-1.5 animate-live rounded-full bg-success" />}
      {label}
      {count ? ` ${count}` : ''}
      {kind !== 'running' && first && (
        <span className="max-w-30 truncate border-l border-current/30 pl-1 @max-3xl:hidden">{first.label}</span>
      )}
    </Badge>
  );
  if (!first) return badge;
  return (
    <button
      type="button"
      title={title}
      onClick={() => {
        selectAgent(first.id);
        // Takes the first pending approval of that agent and marks it as sought. For other kinds
        // the click does no more than select the agent.
        const request = room.pendingApprovals.find(({ agentId }) => agentId === first.id);
        if (kind === 'approval' && request) room.setSoughtApprovalId(request.id);
      }}
      // The pill is lower than a finger or a tired hand needs.
      className="relative flex shrink-0 rounded-full transition-[filter] duration-(--time-hover) after:absolute after:-inset-x-1 after:-inset-y-1 hover:brightness-95 dark:hover:brightness-125"
    >
      {badge}
    </button>
  );
}

/**
 * Gives undefined where there is nothing to add to the label, as for "ping" and "unread".
 */
function titleOf(kind: RoomAttention['kind'], agents: RoomAgent[], room: Titled): string | undefined {
  // Joins names as English prose: A, B and C become "A, B, and C". No agents give an empty string,
  // which the checks on `names` below rely on.
  const names = new Intl.ListFormat('en').format(agents.map(({ label }) => label));
  const isOne = agents.length === 1;
  if (kind === 'approval' && names) return `${names} ${isOne ? 'waits' : 'wait'} for approval`;
  if (kind === 'question') return `${names} ${isOne ? 'asks' : 'ask'} a question`;
  if (kind === 'plan') return `${names} ${isOne ? 'has a plan' : 'have plans'} to approve`;
  // Names the first person in the queue. Without agents the request is read as one for all of
  // them.
  if (kind === 'drive') return `${room.pendingRequests[0]?.name} wants control of ${names || 'all agents'}`;
  // One line for each agent, so different errors stay apart.
  if (kind === 'error') return agents.map(({ id, label }) => `${label}: ${room.errorByAgent[id]}`).join('\n');
  return kind === 'running' && names ? `${names} ${isOne ? 'is' : 'are'} working` : undefined;
}
