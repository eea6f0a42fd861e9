import { useEffect } from 'react';
import { usePathname, useSearchParams } from '../../api/tab-nav';
import { useRouter } from '../../navigation/router';
import { AgentDock } from '../agent-panel/agent-dock';
import { useRoomContext } from '../context/room-context';
import { RoomDmView } from '../dms/dm-pane';
import { AgentTabs } from '../side-panel/agent-tabs';
import { PanelSheet } from '../side-panel/panel-sheet';
import { RoomSpacesProvider } from '../spaces/room-spaces-provider';
import { useDmOpen } from '../spaces/team-nav';
import { AgentChat } from './agent-chat';
import { AgentSplitGrid } from './agent-split-grid';
import { IntegrationLine } from './integration-line';
import { NewAgent } from './new-agent';
import { RoomBar } from './room-bar';
import { SpaceView } from './space-view';
import { useIsTile } from './tile';
import { TileBar } from './tile-bar';

/** "?addAgent=1" opens the form for whoever may add agents, and goes from the address. */
function useAddAgentLink(): void {
  const { canManage, openAddAgent } = useRoomContext('canManage', 'openAddAgent');
  const isAsked = useSearchParams().get('addAgent') === '1';
  const pathname = usePathname();
  const { replace } = useRouter();
  useEffect(() => {
    if (!isAsked || !canManage) return;
    openAddAgent();
    replace(pathname);
  }, [isAsked, canManage, openAddAgent, pathname, replace]);
}

/**
 * An open room: its side panel, and beside it a space, a conversation, one agent's chat or several side by side. A tile
 * leaves parts out but has its chat at the same place of the tree, so that it stays mounted when the tile is focused.
 */
export function RoomChatPane() {
  const { splitActive } = useRoomContext('splitActive');
  const isTile = useIsTile();
  useAddAgentLink();
  return (
    <RoomSpacesProvider>
      <div className="flex h-full min-h-0 min-w-0 flex-1">
        {/* The panel is a column or a sheet by this element's width, so a dock goes beside it and not into it. */}
        <div className="@container/room flex h-full min-h-0 min-w-0 flex-1">
          {!splitActive && !isTile && <AgentTabs />}
          <div className="@container flex min-w-0 flex-1 flex-col">
            <Centre />
          </div>
        </div>
        {!isTile && <Dock />}
      </div>
      {!isTile && <PanelSheet />}
    </RoomSpacesProvider>
  );
}

const Dock = () => !useDmOpen() && <AgentDock />;

function Centre() {
  const room = useRoomContext('addingAgentOpen', 'canManage', 'splitActive', 'chatFilterAgentId');
  const isTile = useIsTile();
  const dmOpen = useDmOpen();
  if (dmOpen) return <RoomDmView />;
  const chat = room.splitActive ? <AgentSplitGrid /> : room.chatFilterAgentId ? <AgentChat /> : <SpaceView />;
  return (
    <>
      {isTile ? <TileBar /> : <RoomBar />}
      {!isTile && <IntegrationLine />}
      {room.addingAgentOpen && room.canManage && !isTile ? <NewAgent /> : chat}
    </>
  );
}
