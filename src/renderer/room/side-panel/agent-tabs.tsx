import { Hash, PanelLeftClose, PanelLeftOpen, Plus } from 'lucide-react';
import { type ReactNode, useState } from 'react';
import { GENERAL } from '../../../common/spaces';
import { IconButton } from '../../kit/icon-button';
import { Tooltip } from '../../kit/tooltip';
import { cn } from '../../lib/cn';
import { writeStored } from '../../lib/page-storage';
import { useEdgeDrag } from '../../lib/use-edge-drag';
import { PanelAgentAvatar } from '../../widgets/faces/panel-agent-avatar';
import { useRoomContext } from '../context/room-context';
import { shownAgentStatus } from '../live/agent-status';
import { useTeamNav } from '../spaces/team-nav';
import { spaceChannel } from '../spaces/unread';
import { useShownSpace } from '../spaces/use-space-controller';
import { BusyMark } from './agent-row';
import { navRowClass } from './nav-row';
import { PanelBody } from './panel-body';
import { COLLAPSED_KEY, clampWidth, RAIL_WIDTH, readStoredCollapsed, readStoredWidth, WIDTH_KEY } from './panel-layout';
import { TeamsSwitcher } from './teams-switcher';
import { CORNER_MARK_CLASS, PanelUnread, UnreadPill } from './unread-pill';
import { useRoomNavigation } from './use-room-navigation';

/** The room's side panel as a column. Where the container named "room" is too narrow for it, the sheet serves. */
export function AgentTabs() {
  const [width, setWidth] = useState(readStoredWidth);
  const [isRail, setRail] = useState(readStoredCollapsed);
  const fold = (toRail: boolean) => {
    writeStored(COLLAPSED_KEY, toRail ? '1' : '0');
    setRail(toRail);
  };
  const resize = (next: number) => setWidth(clampWidth(next));
  const { isDragging, handlers } = useEdgeDrag({
    width,
    edge: 'right',
    cursor: 'col-resize',
    onResize: resize,
    onResizeEnd(next) {
      resize(next);
      writeStored(WIDTH_KEY, String(clampWidth(next)));
    },
  });
  return (
    <aside
      aria-label="Room panel"
      style={{ width: isRail ? RAIL_WIDTH : width }}
      className={cn(
        'relative hidden shrink-0 overflow-clip border-r border-line @2xl/room:block',
        !isDragging && 'transition-[width] duration-(--time-turn) ease-out',
      )}
    >
      {isRail ? (
        <Rail onExpand={() => fold(false)} />
      ) : (
        // At its full width from the start, so that nothing wraps while the panel opens.
        <div className="flex h-full flex-col" style={{ width: width - 1 }}>
          <header className="flex h-11 shrink-0 items-center gap-1 border-b border-line px-2">
            <TeamsSwitcher />
            <IconButton icon={PanelLeftClose} size="sm" label="Collapse panel" onClick={() => fold(true)} />
          </header>
          <PanelBody />
          <hr
            aria-orientation="vertical"
            aria-label="Resize agents panel"
            aria-valuenow={width}
            tabIndex={0}
            {...handlers}
            className={cn(
              'absolute inset-y-0 right-0 h-full w-1 cursor-col-resize touch-none border-0 transition-colors duration-(--time-hover) outline-none hover:bg-accent-line focus-visible:bg-accent',
              isDragging && 'bg-accent-line',
            )}
          />
        </div>
      )}
    </aside>
  );
}

function Rail({ onExpand }: { onExpand: () => void }) {
  const room = useRoomContext();
  const space = useTeamNav()?.spaces.activeSpace ?? GENERAL;
  const { unread } = useShownSpace();
  const { activeSpaceId, activeAgentId, selectSpace, selectAgent, addAgent } = useRoomNavigation();
  return (
    <div className="flex h-full w-9.75 flex-col items-center gap-1 overflow-y-auto py-1.5 [scrollbar-width:none]">
      <TeamsSwitcher compact />
      <span className="relative flex">
        <IconButton icon={PanelLeftOpen} label="Expand panel" onClick={onExpand} />
        <PanelUnread exceptId={space.id} className={CORNER_MARK_CLASS} />
      </span>
      <RailButton label={`#${space.name}`} active={activeSpaceId !== null} onSelect={() => selectSpace(space.id)}>
        <Hash size={16} />
        <UnreadPill
          unread={unread[spaceChannel(space.id)]}
          hidden={activeSpaceId !== null}
          className={CORNER_MARK_CLASS}
        />
      </RailButton>
      <hr className="my-1 w-5 border-line" />
      {room.agents
        .filter(({ status }) => status !== 'stopped')
        .map((agent) => {
          const status = shownAgentStatus(agent, room);
          const select = () => {
            selectAgent(agent.id);
            onExpand();
          };
          return (
            <RailButton key={agent.id} label={agent.label} active={agent.id === activeAgentId} onSelect={select}>
              <PanelAgentAvatar agent={agent} size={24} working={status === 'running'} showBadge={false} />
              <BusyMark of={[status]} size={11} className="absolute right-0 bottom-0 rounded-full bg-page" />
            </RailButton>
          );
        })}
      {room.canAddAgents && (
        <IconButton
          icon={Plus}
          label="Add agent"
          onClick={addAgent}
          className="border border-dashed border-line-strong"
        />
      )}
    </div>
  );
}

interface RailButtonProps {
  label: string;
  active: boolean;
  onSelect: () => void;
  children: ReactNode;
}

const RailButton = ({ label, active, onSelect, children }: RailButtonProps) => (
  <Tooltip label={label} side="right">
    <button
      type="button"
      aria-label={label}
      aria-current={active ? 'page' : undefined}
      onClick={onSelect}
      className={navRowClass(active, 'size-8 shrink-0 justify-center px-0')}
    >
      {children}
    </button>
  </Tooltip>
);
