import { useEffect, useRef } from 'react';
import type { RoomInfo, RoomListItem } from '../../../common/rooms';
import { platformConfig } from '../../api/platform';
import { fetchRooms } from '../../api/rooms';
import type { WorkspaceScope } from '../../api/workspace-scope';
import { type Resource, useResource } from '../../lib/resource';
import { rememberRoomSnapshots } from '../../state/room-snapshots';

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

/** The workspace's sessions: at once what this computer remembers of them, then what the server says. */
export function useListedRooms(scope: WorkspaceScope): Resource<RoomListItem[]> {
  const saved = useRef<RoomListItem[]>(null);
  const sessions = useResource(
    scope,
    async (scope) => {
      const rooms = await fetchRooms({ orgId: scope });
      // An unchanged answer is the very same list.
      if (rooms !== saved.current) {
        saved.current = rooms;
        rememberRoomSnapshots(rooms);
        // In a task of its own: a long list takes a while to serialize.
        setTimeout(() => offline.saveRooms(rooms, scope).catch(() => {}));
      }
      return rooms;
    },
    { every: POLL_MS },
  );

  const { seed } = sessions;
  useEffect(() => {
    offline.listRooms(scope).then(
      (remembered) => remembered.length > 0 && seed(remembered.map(asListItem)),
      () => {},
    );
  }, [scope, seed]);
  return sessions;
}
