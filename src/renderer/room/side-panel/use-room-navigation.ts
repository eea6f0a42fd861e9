import { GENERAL_SPACE_ID } from '../../../common/spaces';
import { useRoomContext } from '../context/room-context';
import { useTeamNav } from '../spaces/team-nav';

/** What the middle of the room shows (a space, an agent or a conversation), and the moves between them. */
export function useRoomNavigation() {
  const nav = useTeamNav();
  const room = useRoomContext();
  const openPeerId = nav?.dm.openPeerId ?? null;
  const agentId = room.splitActive ? room.selectedAgentId : room.chatFilterAgentId;
  const leave = () => {
    // The sheet with the same panel stands outside the room's box, whose keys and clicks say so otherwise.
    room.markInUse();
    nav?.dm.close();
    room.setAgentsOpen(false);
  };
  return {
    activeSpaceId: openPeerId || agentId ? null : (nav?.spaces.activeSpaceId ?? GENERAL_SPACE_ID),
    activeAgentId: openPeerId ? null : agentId,
    selectSpace(spaceId: string, threadKey?: string): void {
      leave();
      nav?.spaces.setActiveSpaceId(spaceId);
      room.openSpaces(threadKey ? { spaceId, key: threadKey } : null);
    },
    selectAgent(id: string): void {
      leave();
      if (room.splitActive) room.handleShowSplitAgent(id);
      else room.openAgent(id);
    },
    openDm(peerId: string): void {
      room.setAgentsOpen(false);
      room.setTurnedTo({ agentId: null });
      nav?.dm.open(peerId);
    },
    addAgent(): void {
      leave();
      room.openAddAgent();
    },
  };
}
