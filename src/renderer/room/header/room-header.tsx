import { LayoutGrid } from 'lucide-react';
import { type ReactNode, type RefObject, useEffect, useRef, useState } from 'react';
import { dynamic } from '../../kit/dynamic';
import { IconButton } from '../../kit/icon-button';
import { ModelProviderLogo, resolveAgentBackendProvider } from '../../widgets/logos/model-provider-logo';
import { MachineChip } from '../../widgets/machines/machine-chip';
import { AgentPanelToggle } from '../agent-panel/panel-toggle';
import { useRoomContext, useRoomValue } from '../context/room-context';
import { isMultiAgent, isSpaceMode } from '../context/room-view';
import { PanelButton } from '../side-panel/panel-button';
import { useRoomNavigation } from '../side-panel/use-room-navigation';
import { SpacePeople } from '../spaces/people-popover';
import { useActiveSpaceName, useTeamNav } from '../spaces/team-nav';
import { AttentionBadge } from './attention-badge';
import { type MenuTargets, RoomHeaderMenu } from './room-header-menu';
import { RoomViewMenu } from './room-view-menu';
import { SplitViewMenu } from './split-view-menu';

const AmbientLogDialog = dynamic(async () => (await import('../ambient/ambient-log-dialog')).AmbientLogDialog, {
  loading: () => null,
});

/** From this width of the room on, its side panel is a column: `@2xl/room`. */
const WIDE_PX = 672;
/** Under this width of the centre column, layout and integrating move into the menu. */
const SMALL_PX = 560;

/** For what the menu holds: it is drawn outside the room, where no container query reaches it. */
function useIsNarrowerThan(width: number, element: RefObject<HTMLElement | null>): boolean {
  const [isNarrower, setIsNarrower] = useState(false);
  useEffect(() => {
    if (!element.current) return;
    const observer = new ResizeObserver(([entry]) => setIsNarrower((entry!.target as HTMLElement).offsetWidth < width));
    observer.observe(element.current);
    return () => observer.disconnect();
  }, [width, element]);
  return isNarrower;
}

interface Props extends MenuTargets {
  /** The container named "room": side panel and centre column. */
  roomBox: RefObject<HTMLElement | null>;
  driverControls: ReactNode;
}

/** The room's name, whom the composer talks to, what the room wants, and the way to all else that it offers. */
export function RoomHeader({ roomBox, driverControls, ...targets }: Props) {
  const room = useRoomContext();
  const name = useRoomValue(({ roomInfo, roomId }) => roomInfo?.name || roomId);
  const spaceMode = useRoomValue(isSpaceMode);
  const hasLayouts = useRoomValue(isMultiAgent) && !spaceMode;
  const { selectAgent } = useRoomNavigation();
  const [isLogOpen, setLogOpen] = useState(false);
  const bar = useRef<HTMLElement>(null);
  const isSmall = useIsNarrowerThan(SMALL_PX, bar);
  const isWide = !useIsNarrowerThan(WIDE_PX, roomBox) && !room.splitActive;
  return (
    <header ref={bar} className="flex h-11 shrink-0 items-center gap-2 border-b border-line pr-2 pl-4">
      {room.onHome && (
        <IconButton icon={LayoutGrid} size="sm" label="Back to wall" className="-ml-2" onClick={room.onHome} />
      )}
      {/* Side by side there is neither the panel nor the bar of chips that leads to it. */}
      {room.splitActive && <PanelButton />}
      <h1 title={name} className="min-w-6 truncate font-semibold text-ink">
        {name}
      </h1>
      {!room.splitActive && (spaceMode ? <SpaceCrumb /> : <AgentCrumb />)}
      {hasLayouts && !isSmall && <RoomViewMenu />}
      {room.splitActive && <SplitViewMenu />}
      <AttentionBadge />
      <div className="flex flex-1 shrink-0 items-center justify-end gap-1.5">
        {!spaceMode && !isSmall && (
          <div className="flex items-center border-r border-line pr-2.5 empty:hidden">{targets.integrateControl}</div>
        )}
        <SpacePeople onOpenAgent={selectAgent} maxStack={isSmall ? 2 : 3} />
        {room.showDriverControls && !spaceMode && driverControls}
        <RoomHeaderMenu {...targets} isSmall={isSmall} isWide={isWide} onOpenAmbientLog={() => setLogOpen(true)} />
        {!spaceMode && <AgentPanelToggle />}
      </div>
      {isLogOpen && <AmbientLog onClose={() => setLogOpen(false)} />}
    </header>
  );
}

function AmbientLog({ onClose }: { onClose: () => void }) {
  const { roomId } = useRoomContext();
  const spaces = useTeamNav()?.spaces;
  if (!spaces) return null;
  return <AmbientLogDialog roomId={roomId} spaceId={spaces.activeSpaceId} spaces={spaces.spaces} onClose={onClose} />;
}

/** Keeps its place beside a long room name, up to a share of the bar. */
const Crumb = ({ children }: { children: ReactNode }) => (
  <div className="hidden max-w-[28%] shrink-0 items-center gap-1.5 overflow-hidden whitespace-nowrap text-secondary @2xl/room:flex">
    <span aria-hidden className="mr-0.5 text-faint">
      /
    </span>
    {children}
  </div>
);

const SpaceCrumb = () => (
  <Crumb>
    <span className="truncate">#{useActiveSpaceName()}</span>
  </Crumb>
);

function AgentCrumb() {
  const { selectedAgent: agent } = useRoomContext();
  if (!agent) return null;
  return (
    <Crumb>
      <span className="flex shrink-0">
        <ModelProviderLogo provider={resolveAgentBackendProvider(agent.backend)} size={12} />
      </span>
      <span title={`Messages go to ${agent.label}`} className="truncate">
        {agent.label}
      </span>
      {agent.machineId && (
        <span className="flex min-w-14 shrink-4 items-center gap-1.5 text-muted @max-3xl:hidden">
          on
          <MachineChip machineId={agent.machineId} machineName={agent.machineName} size="xs" />
        </span>
      )}
    </Crumb>
  );
}
