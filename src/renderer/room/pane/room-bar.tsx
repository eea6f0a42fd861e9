import { PanelLeft, Plus } from 'lucide-react';
import { isFeatureAgent } from '../../../common/message-kinds';
import { IconButton } from '../../kit/icon-button';
import { Segmented } from '../../kit/segmented';
import { cn } from '../../lib/cn';
import { AgentPanelToggle } from '../agent-panel/panel-toggle';
import { useRoomContext, useRoomValue } from '../context/room-context';
import { AttentionBadge } from '../header/attention-badge';
import { LAYOUTS } from '../header/layouts';
import { useRoomNavigation } from '../side-panel/use-room-navigation';
import { SpacePeople } from '../spaces/people-popover';
import { useTeamNav } from '../spaces/team-nav';
import { AgentIntegration } from './agent-integration';
import { SelectedDriverControls } from './selected-driver-controls';

/** The room's name, what it wants, and what concerns all of its agents. */
export function RoomBar() {
  const room = useRoomContext(
    'roomId',
    'roomInfo',
    'attention',
    'canManage',
    'showDriverControls',
    'selectedAgent',
    'splitActive',
    'viewMode',
    'setViewMode',
    'addingAgentOpen',
    'openAddAgent',
    'openAgentsNavigator',
  );
  const hasSeveral = useRoomValue(({ agents }) => agents.filter(isFeatureAgent).length > 1);
  const { activeSpaceId, selectAgent } = useRoomNavigation();
  const spaces = useTeamNav()?.spaces;
  const withoutPanel = cn(!room.splitActive && '@2xl/room:hidden');
  return (
    <header className="flex h-11 shrink-0 items-center gap-2 border-b border-line px-4">
      <IconButton
        icon={PanelLeft}
        size="sm"
        label="Agents & spaces"
        className={cn('-ml-2', withoutPanel)}
        onClick={() => room.openAgentsNavigator(activeSpaceId ? 'spaces' : 'agents')}
      />
      <h1 className="min-w-0 truncate font-semibold text-ink">{room.roomInfo?.name || room.roomId}</h1>
      {activeSpaceId && spaces?.isActiveKnown && (
        <span className="min-w-0 truncate text-muted">/ #{spaces.activeSpace.name}</span>
      )}
      <AttentionBadge attention={room.attention} />
      <div className="ml-auto flex shrink-0 items-center gap-2">
        {hasSeveral && (
          <Segmented label="Agent layout" options={LAYOUTS} value={room.viewMode} onChange={room.setViewMode} />
        )}
        {!room.splitActive && !activeSpaceId && room.selectedAgent && (
          <AgentIntegration agent={room.selectedAgent} compact />
        )}
        {room.showDriverControls && room.selectedAgent && <SelectedDriverControls />}
        {room.canManage && !room.addingAgentOpen && (
          <IconButton icon={Plus} size="sm" label="Add agent" className={withoutPanel} onClick={room.openAddAgent} />
        )}
        <SpacePeople onOpenAgent={selectAgent} />
        <AgentPanelToggle />
      </div>
    </header>
  );
}
