import { useEffect, useRef } from 'react';
import type { RoomInfo, RoomListItem } from '../../../common/rooms';
import { platformConfig } from '../../api/platform';
import { fetchRooms } from '../../api/rooms';
import type { WorkspaceScope } from '../../api/workspace-scope';
import { type Resource, useResource } from '../../lib/resource';

const POLL_MS = 5000;

/** A session as it was last heard of: a room that was only opened is kept without its seats. */
export type ListedSession = RoomListItem | RoomInfo;

const { offline } = platformConfig;

/** The workspace's sessions: at once what this computer remembers of them, then what the server says. */
export function useSessionList(scope: WorkspaceScope): Resource<ListedSession[]> {
  const written = useRef('');
  const sessions = useResource<ListedSession[]>(
    scope,
    async (scope) => {
      const rooms = await fetchRooms({ orgId: scope });
      const text = scope + JSON.stringify(rooms);
      if (text !== written.current) {
        written.current = text;
        offline.saveRooms(rooms, scope).catch(() => {});
      }
      return rooms;
    },
    { every: POLL_MS },
  );

  const { seed } = sessions;
  useEffect(() => {
    offline.listRooms(scope).then(
      (remembered) => remembered.length > 0 && seed(remembered),
      () => {},
    );
  }, [scope, seed]);
  return sessions;
}
