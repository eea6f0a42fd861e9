import { createContext, useContext } from 'react';
import type { DmConversation } from '../../../common/dms';
import type { DirectMessage, Space } from '../../../common/room-events';
import { GENERAL } from '../../../common/spaces';
import { isLostTeam, useOrgs } from '../../state/orgs-store';
import { useRoomValue } from '../context/room-context';

/** The spaces of a room, and which one is shown. */
export interface RoomSpaces {
  spaces: readonly Space[];
  /** Until the first answer or failure only the default space is listed. */
  loading: boolean;
  /** The server has listed them. Without it there are those of last time, which may lack some. */
  isCurrent: boolean;
  /** False while the default space merely stands in for the one that the person chose last. */
  isActiveKnown: boolean;
  /** The one that the person chose last is gone. */
  isStandIn: boolean;
  activeSpaceId: string;
  activeSpace: Space;
  setActiveSpaceId: (spaceId: string) => void;
  create: (name: string) => Promise<Space>;
  rename: (spaceId: string, name: string) => Promise<void>;
  archive: (spaceId: string) => Promise<void>;
  /** Whether the memory assistant may answer there without being asked. */
  setAmbient: (spaceId: string, enabled: boolean) => Promise<void>;
}

/** The direct messages of the room's workspace, and which conversation is open. */
export interface DmInbox {
  conversations: DmConversation[];
  loaded: boolean;
  /** Why the conversations couldn't be loaded, else "". */
  inboxError: string;
  reload: () => void;
  totalUnread: number;
  openPeerId: string | null;
  openConversation: DmConversation | null;
  /** Of the open conversation, oldest first. */
  messages: DirectMessage[];
  hasMore: boolean;
  loadingMessages: boolean;
  loadingOlder: boolean;
  /** Why the messages couldn't be loaded, else "". */
  loadError: string;
  reloadMessages: () => void;
  open: (peerId: string) => void;
  close: () => void;
  loadOlder: () => Promise<void>;
  /** Sends it to whoever is open now, again and again while the server is away. */
  send: (text: string, id: string) => Promise<void>;
}

export interface TeamNavValue {
  spaces: RoomSpaces;
  dm: DmInbox;
  /** The workspace that the direct messages belong to. */
  dmOrgId: string | null;
  userId?: string;
}

export const TeamNavCtx = createContext<TeamNavValue | null>(null);

/** Where the person is in the room's team; null on the wall, where rooms have no such navigation. */
export const useTeamNav = (): TeamNavValue | null => useContext(TeamNavCtx);

/** Without team navigation only the default space exists. */
export const useActiveSpaceName = (): string => (useTeamNav()?.spaces.activeSpace ?? GENERAL).name;

/** Whether a direct message stands in the place of the chat. */
export const useDmOpen = (): boolean => Boolean(useTeamNav()?.dm.openConversation);

/** Opens the conversation with a teammate from wherever their name stands. */
export function useOpenDm() {
  const dm = useTeamNav()?.dm;
  const canDm = (userId?: string) => dm?.conversations.some((peer) => peer.userId === userId) ?? false;
  return { canDm, openDm: (userId?: string) => userId && canDm(userId) && dm?.open(userId) };
}

/** The open room's workspace; null for somebody who is only a guest of the room. */
export function useOwnWorkspaceId(): string | null {
  const orgId = useRoomValue(({ roomInfo }) => roomInfo?.orgId);
  const orgs = useOrgs();
  return orgId && !isLostTeam(orgId, orgs) ? orgId : null;
}
