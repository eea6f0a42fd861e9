import { ChevronDown } from 'lucide-react';
import { type ComponentProps, useEffect, useRef } from 'react';
import { cn } from '../../lib/cn';
import { scrollInRow } from '../../lib/scroll-in-row';
import { PanelAgentAvatar } from '../../widgets/faces/panel-agent-avatar';
import { useRoomContext } from '../context/room-context';
import { type ShownAgentStatus, shownAgentStatus, WISHES } from '../live/agent-status';
import { statusTone } from '../live/status-tone';
import { PanelUnread } from '../side-panel/unread-pill';
import { useActiveSpaceName } from '../spaces/team-nav';

const Dot = ({ status }: { status: ShownAgentStatus }) => (
  <span aria-hidden className={cn('size-2 shrink-0 rounded-full', statusTone(status))} />
);
const Chevron = () => <ChevronDown size={14} className="shrink-0 text-muted" />;

/** Stands in for the side panel where that is no column: where the person is, and a chip for each place to go. */
export function RoomMobileContextBar() {
  const room = useRoomContext();
  const { selectedAgent, chatFilterAgentId } = room;
  const spaceMode = chatFilterAgentId === null;
  const spaceName = useActiveSpaceName();
  const status = selectedAgent ? shownAgentStatus(selectedAgent, room) : 'idle';

  const chips = useRef<HTMLElement>(null);
  // biome-ignore lint/correctness/useExhaustiveDependencies: the current chip changes with the filter
  useEffect(() => scrollInRow(chips.current, '[aria-current]', 'smooth'), [chatFilterAgentId]);

  return (
    <div className="flex h-11 shrink-0 items-center gap-2 border-b border-line pl-2 @2xl/room:hidden">
      <button
        type="button"
        aria-label="Switch agent or space"
        aria-haspopup="dialog"
        onClick={() => room.openAgentsNavigator(spaceMode ? 'spaces' : 'agents')}
        className="flex h-8 w-2/5 max-w-52 shrink-0 items-center gap-2 rounded-md px-2 text-left transition-colors duration-(--time-hover) hover:bg-control"
      >
        {!spaceMode && selectedAgent && (
          <PanelAgentAvatar agent={selectedAgent} size={22} working={status === 'running'} showBadge={false} />
        )}
        {!spaceMode && !selectedAgent && <span className="size-5.5 shrink-0 rounded-sm bg-control" />}
        <span className="min-w-0 flex-1 truncate font-medium text-ink">
          {spaceMode ? `#${spaceName}` : (selectedAgent?.label ?? 'Choose an agent')}
        </span>
        {!spaceMode && (status === 'running' || WISHES[status]) && (
          <span
            className={cn(
              'flex items-center gap-1 text-xs',
              WISHES[status] ? 'text-warning-text' : 'text-success-text',
            )}
          >
            <Dot status={status} />
            {WISHES[status] ? 'Waits' : 'Working'}
          </span>
        )}
        <PanelUnread />
        <Chevron />
      </button>
      <span aria-hidden className="h-5 border-l border-line" />
      <nav
        ref={chips}
        aria-label="Spaces and agents"
        className="relative flex h-full min-w-0 flex-1 items-center gap-1 overflow-x-auto pr-2 [scrollbar-width:none]"
      >
        <PlaceChip
          isCurrent={spaceMode}
          aria-label="Browse spaces"
          aria-haspopup="dialog"
          onClick={() => room.openAgentsNavigator('spaces')}
        >
          <span className="truncate">#{spaceName}</span>
          <Chevron />
        </PlaceChip>
        {room.agents
          .filter(({ id, status }) => status !== 'stopped' || id === chatFilterAgentId)
          .map((agent) => ({ agent, status: shownAgentStatus(agent, room) }))
          .map(({ agent, status }) => (
            <PlaceChip
              key={agent.id}
              isCurrent={agent.id === chatFilterAgentId}
              title={`Message ${agent.label}${WISHES[status] ? ` · ${WISHES[status].toLowerCase()}` : ''}`}
              onClick={() => room.openAgent(agent.id)}
            >
              <span className="flex size-4 shrink-0 items-center justify-center">
                {status === 'running' || WISHES[status] ? (
                  <Dot status={status} />
                ) : (
                  <PanelAgentAvatar agent={agent} size={16} showBadge={false} />
                )}
              </span>
              <span className="truncate">{agent.label}</span>
            </PlaceChip>
          ))}
      </nav>
    </div>
  );
}

const PlaceChip = ({ isCurrent, ...rest }: ComponentProps<'button'> & { isCurrent: boolean }) => (
  <button
    type="button"
    aria-current={isCurrent ? 'page' : undefined}
    className={cn(
      'flex h-7 max-w-40 shrink-0 items-center gap-1.5 rounded-md px-2 text-ui text-secondary -outline-offset-2 transition-colors duration-(--time-hover) hover:bg-control hover:text-ink',
      isCurrent && 'bg-raised font-medium text-ink shadow-raised ring-1 ring-line ring-inset hover:bg-raised',
    )}
    {...rest}
  />
);
