/*
 * Draws the row of buttons with which a tile switches between the room's space and an agent's
 * chat. The room context holds the choice in `chatFilterAgentId`: no value there presses "All", an
 * agent's id presses that agent's chip. Clicks only call `openSpaces` or `openAgent`, so the row
 * keeps no state of its own.
 */
import type { ComponentProps } from 'react';
import { isIntegratorAgent } from '../../../common/message-kinds';
import type { RoomAgent } from '../../../common/rooms';
import { ROOM_CHAT_COLUMN_CLASS } from '../../kit/chat-column';
import { cn } from '../../lib/cn';
import { useRoomContext, useRoomValue } from '../context/room-context';
import { liveAgents } from '../context/room-view';
import { shownAgentStatus } from '../live/agent-status';
import { statusTone } from '../live/status-tone';

/** What a tile shows: the room's space, or the chat of one of its agents. */
export function AgentChips() {
  const { agents, chatFilterAgentId, openSpaces } = useRoomContext();
  // Counts all agents, not just those `liveAgents` returns. If that leaves none, "All" still
  // stands there alone.
  if (agents.length === 0) return null;
  return (
    <nav
      aria-label="Agents"
      className={cn(ROOM_CHAT_COLUMN_CLASS, 'flex shrink-0 gap-1 overflow-x-auto py-1 [scrollbar-width:none]')}
    >
      <ChipButton title="Show all agents" aria-pressed={!chatFilterAgentId} onClick={() => openSpaces()}>
        All
      </ChipButton>
      {liveAgents(agents).map((agent) => (
        <AgentChip key={agent.id} agent={agent} isCurrent={agent.id === chatFilterAgentId} />
      ))}
    </nav>
  );
}

/**
 * `props` are spread last, so a `className` passed in would replace the whole look instead of
 * adding to it. The pressed look comes from `aria-pressed`.
 */
const ChipButton = (props: ComponentProps<'button'>) => (
  <button
    type="button"
    className="flex h-7 max-w-40 shrink-0 items-center gap-1.5 rounded-md px-2 text-sm text-muted transition-colors duration-(--time-hover) hover:text-ink focus-visible:-outline-offset-2 aria-pressed:bg-control aria-pressed:text-ink"
    {...props}
  />
);

function AgentChip({ agent, isCurrent }: { agent: RoomAgent; isCurrent: boolean }) {
  const { openAgent } = useRoomContext();
  // Read from the room's view rather than from `agent` alone, as the status shown depends on both.
  const status = useRoomValue((view) => shownAgentStatus(agent, view));
  const isIntegrator = isIntegratorAgent(agent);
  return (
    <ChipButton
      title={isIntegrator ? `View and message ${agent.label} (integrator)` : `Message ${agent.label}`}
      aria-pressed={isCurrent}
      onClick={() => openAgent(agent.id)}
    >
      <span aria-hidden className={cn('size-2 shrink-0 rounded-full', statusTone(status))} />
      <span className="truncate">{agent.label}</span>
      {isIntegrator && <span className="rounded-xs bg-control-strong px-1 text-2xs text-muted">int</span>}
    </ChipButton>
  );
}
