import { useReducer } from 'react';
import { fetchRoomAutoMemory } from '../../api/memories';
import { useRefreshed } from '../../lib/use-refreshed';
import { useRoomContext, useRoomValue } from '../context/room-context';
import { useRoomEvent } from '../context/use-live-resource';

/**
 * Whether the room's space chat goes into the team memory; undefined until that is known. People must know before they post,
 * so it follows changes.
 */
export function useSpaceCapture(): boolean | undefined {
  const { roomId } = useRoomContext();
  const orgId = useRoomValue(({ roomInfo }) => roomInfo?.orgId ?? null);
  const visibility = useRoomValue(({ roomInfo }) => roomInfo?.visibility);
  const [changes, countChange] = useReducer((count: number) => count + 1, 0);
  useRoomEvent('memory-updated', countChange);
  useRoomEvent('room-snapshot', countChange);
  const { data } = useRefreshed(orgId, (id) => fetchRoomAutoMemory(id, roomId), `${visibility} ${changes}`);
  return data?.spaceCapture;
}
