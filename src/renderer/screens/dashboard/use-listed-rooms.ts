import { useEffect, useRef } from 'react';
import { MAX_OFFLINE_ROOMS } from '../../../common/desktop';
import type { RoomInfo, RoomListItem } from '../../../common/rooms';
import { platformConfig } from '../../api/platform';
import type { WorkspaceScope } from '../../api/workspace-scope';
import { type Resource, useResource } from '../../lib/resource';
import { noticeLostTeam } from '../../state/orgs-store';
import { rememberRoomSnapshots } from '../../state/room-snapshots';
import { fetchAllSessions } from '../../state/sessions-store';

export const POLL_MS = 5000;

const { offline } = platformConfig;

/** The offline copy has a room that was opened since the last list as its own record, without people and seats. */
const asListItem = (room: RoomListItem | RoomInfo): RoomListItem => ({
  createdAt: 0,
  participantCount: 0,
  memberCount: 0,
  memberPreview: [],
  agentAuthModes: [],
  agentBackends: [],
  seats: [],
  workingAgents: 0,
  pendingApprovals: 0,
  ...room,
});

/** Handing a long list to the host in one piece would hold the page up. */
const SAVED_AT_ONCE = 100;
const newestLists = new Map<WorkspaceScope, RoomListItem[]>();

/** A newer list takes over. */
async function saveList(rooms: RoomListItem[], scope: WorkspaceScope): Promise<void> {
  newestLists.set(scope, rooms);
  let from = 0;
  do {
    const to = from + SAVED_AT_ONCE;
    const piece = rooms.map((room, index) => (index >= from && index < to ? room : room.id));
    await offline.saveRooms(piece, scope);
    from = to;
  } while (from < Math.min(rooms.length, MAX_OFFLINE_ROOMS) && newestLists.get(scope) === rooms);
}

/** Lists that this computer remembered: in the order in which their rooms were last opened, which isn't the list's. */
const remembered = new WeakSet<RoomListItem[]>();
export const isRemembered = (rooms: RoomListItem[]) => remembered.has(rooms);

/** The workspace's sessions: at once what this computer remembers of them, then what the server says. */
export function useListedRooms(scope: WorkspaceScope): Resource<RoomListItem[]> {
  const saved = useRef<RoomListItem[]>(null);
  const sessions = useResource(
    scope,
    async (scope) => {
      const rooms = await fetchAllSessions(scope).catch(noticeLostTeam);
      // An unchanged answer is the very same list.
      if (rooms !== saved.current) {
        saved.current = rooms;
        rememberRoomSnapshots(rooms);
        saveList(rooms, scope).catch(() => {});
      }
      return rooms;
    },
    { every: POLL_MS },
  );

  const { seed, data } = sessions;
  // Changed by hand: what was archived here isn't to come back from memory.
  useEffect(() => {
    if (!data || data === saved.current || isRemembered(data)) return;
    saved.current = data;
    saveList(data, scope).catch(() => {});
  }, [data, scope]);

  useEffect(() => {
    offline.listRooms(scope).then(
      (found) => {
        if (found.length === 0) return;
        const rooms = found.map(asListItem);
        remembered.add(rooms);
        seed(rooms);
      },
      () => {},
    );
  }, [scope, seed]);
  return sessions;
}
