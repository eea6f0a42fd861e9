import { isIntegratorAgent } from '../../../common/message-kinds';
import type { RoomAgent } from '../../../common/rooms';
import { cn } from '../../lib/cn';
import { useRoomContext, useRoomValue } from '../context/room-context';
import { liveAgents } from '../context/room-view';
import { statusTone } from '../header/status-tone';
import { resolveAgentRunStatus } from '../live/agent-status';

/** The room's agents, one of which is talked to. */
export function AgentChips() {
  const { agents, selectedAgentId, openAgent } = useRoomContext('agents', 'selectedAgentId', 'openAgent');
  if (agents.length === 0) return null;
  return (
    <nav
      aria-label="Agents"
      className="flex shrink-0 gap-1 overflow-auto border-line p-2 @max-3xl:border-b @3xl:w-52 @3xl:flex-col @3xl:border-r"
    >
      {liveAgents(agents).map((agent) => (
        <AgentChip key={agent.id} agent={agent} isCurrent={agent.id === selectedAgentId} onSelect={openAgent} />
      ))}
    </nav>
  );
}

interface ChipProps {
  agent: RoomAgent;
  isCurrent: boolean;
  onSelect: (agentId: string) => void;
}

function AgentChip({ agent, isCurrent, onSelect }: ChipProps) {
  const status = useRoomValue((view) => resolveAgentRunStatus(agent, view.statusByAgent));
  const isIntegrator = isIntegratorAgent(agent);
  return (
    <button
      type="button"
      title={isIntegrator ? `View and message ${agent.label} (integrator)` : `Message ${agent.label}`}
      aria-current={isCurrent ? 'page' : undefined}
      onClick={() => onSelect(agent.id)}
      className={cn(
        'flex h-8 shrink-0 items-center gap-2 rounded-md px-2.5 text-secondary transition-colors duration-(--time-hover) hover:bg-control hover:text-ink',
        isCurrent && 'bg-raised font-medium text-ink shadow-raised ring-1 ring-line ring-inset hover:bg-raised',
      )}
    >
      <span aria-hidden className={cn('size-2 shrink-0 rounded-full', statusTone(status))} />
      <span className="truncate">{agent.label}</span>
      {isIntegrator && <span className="rounded-xs bg-control px-1 text-2xs text-muted">int</span>}
    </button>
  );
}
