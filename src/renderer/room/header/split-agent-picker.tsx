import { X } from 'lucide-react';
import { Button } from '../../kit/button';
import { IconButton } from '../../kit/icon-button';
import { cn } from '../../lib/cn';
import { useRoomContext } from '../context/room-context';
import { shownAgentStatus } from '../live/agent-status';
import { statusTone } from '../live/status-tone';

/** Shows, hides and focuses the agents that can stand side by side. */
export function SplitAgentPicker() {
  const room = useRoomContext();
  if (room.splitPool.length === 0) return <p className="px-2 py-1.5 text-sm text-muted">No agents in this session.</p>;
  return (
    <ul className="flex flex-col gap-0.5">
      {room.splitPool.map((agent) => {
        const { id, label } = agent;
        const isVisible = room.visibleIds.includes(id);
        const show = () => room.handleShowSplitAgent(id);
        return (
          <li
            key={id}
            className={cn(
              'flex h-8 items-center gap-0.5 rounded-sm pr-0.5 pl-2 text-ui',
              isVisible ? 'bg-accent-soft text-ink' : 'text-secondary',
            )}
          >
            <span
              aria-hidden
              className={cn('size-2 shrink-0 rounded-full', statusTone(shownAgentStatus(agent, room)))}
            />
            <button
              type="button"
              onClick={show}
              className="h-full min-w-0 flex-1 truncate rounded-sm px-1.5 text-left -outline-offset-2"
            >
              {label}
            </button>
            {!isVisible && (
              <Button size="sm" variant="ghost" onClick={show}>
                Show
              </Button>
            )}
            {isVisible && room.visibleIds.length > 1 && (
              <IconButton icon={X} size="sm" label={`Hide ${label}`} onClick={() => room.handleHideSplitAgent(id)} />
            )}
          </li>
        );
      })}
    </ul>
  );
}
