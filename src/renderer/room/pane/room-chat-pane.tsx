import { useEffect } from 'react';
import { usePathname, useSearchParams } from '../../api/tab-nav';
import { useRouter } from '../../navigation/router';
import { useRoomContext } from '../context/room-context';
import { AgentChat } from './agent-chat';
import { AgentChips } from './agent-chips';
import { AgentSplitGrid } from './agent-split-grid';
import { IntegrationLine } from './integration-line';
import { NewAgent } from './new-agent';
import { RoomBar } from './room-bar';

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

/** An open room: the chat of one agent or several of them side by side, and what belongs to all. */
export function RoomChatPane() {
  const { addingAgentOpen, canManage, splitActive } = useRoomContext('addingAgentOpen', 'canManage', 'splitActive');
  useAddAgentLink();
  const isAdding = addingAgentOpen && canManage;
  return (
    <div className="flex h-full min-h-0 flex-col">
      <RoomBar />
      <IntegrationLine />
      <div className="flex min-h-0 flex-1 flex-col @3xl:flex-row">
        {!splitActive && <AgentChips />}
        <div className="flex min-h-0 min-w-0 flex-1 flex-col">
          {isAdding ? <NewAgent /> : splitActive ? <AgentSplitGrid /> : <AgentChat />}
        </div>
      </div>
    </div>
  );
}
