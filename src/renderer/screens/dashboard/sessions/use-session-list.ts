import { useState } from 'react';
import type { RoomListItem } from '../../../../common/rooms';
import type { WorkspaceScope } from '../../../api/workspace-scope';
import type { Resource } from '../../../lib/resource';
import { isRemembered, useListedRooms } from '../use-listed-rooms';
import { mergeRoomList } from './room-list';

/** The workspace's sessions in the order in which they were first shown. */
export function useSessionList(scope: WorkspaceScope): Resource<RoomListItem[]> {
  const listed = useListedRooms(scope);
  const { data } = listed;
  const [shown, setShown] = useState({ from: data, rooms: data });
  if (shown.from === data) return { ...listed, data: shown.rooms };
  const before = shown.from && isRemembered(shown.from) ? [] : shown.rooms;
  const rooms = data && mergeRoomList(before ?? [], data);
  setShown({ from: data, rooms });
  return { ...listed, data: rooms };
}
