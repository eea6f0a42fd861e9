import { Plus } from 'lucide-react';
import { isFeatureAgent } from '../../../common/message-kinds';
import { Button } from '../../kit/button';
import { Segmented } from '../../kit/segmented';
import { useRoomContext, useRoomValue } from '../context/room-context';
import { AttentionBadge } from '../header/attention-badge';
import { LAYOUTS } from '../header/layouts';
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
  );
  const hasSeveral = useRoomValue(({ agents }) => agents.filter(isFeatureAgent).length > 1);
  return (
    <header className="flex h-11 shrink-0 items-center gap-2 border-b border-line px-4">
      <h1 className="min-w-0 truncate font-semibold text-ink">{room.roomInfo?.name || room.roomId}</h1>
      <AttentionBadge attention={room.attention} />
      <div className="ml-auto flex shrink-0 items-center gap-2">
        {hasSeveral && (
          <Segmented label="Agent layout" options={LAYOUTS} value={room.viewMode} onChange={room.setViewMode} />
        )}
        {!room.splitActive && room.selectedAgent && <AgentIntegration agent={room.selectedAgent} compact />}
        {room.showDriverControls && room.selectedAgent && <SelectedDriverControls />}
        {room.canManage && !room.addingAgentOpen && (
          <Button size="sm" icon={Plus} onClick={room.openAddAgent}>
            Add agent
          </Button>
        )}
      </div>
    </header>
  );
}
