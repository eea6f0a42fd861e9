import { useCallback, useEffect, useEffectEvent, useRef } from 'react';
import type { RoomServerEvents } from '../../../common/room-events';
import { type Resource, useResource } from '../../lib/resource';
import type { RoomSocket } from '../live/room-socket';
import { useRoomContext } from './room-context';

/** Listens to an event of the open room's socket. */
export function useRoomEvent<Event extends keyof RoomServerEvents>(
  event: Event,
  listener: RoomServerEvents[Event],
): void {
  useSocketEvent(useRoomContext().socket, event, listener);
}

export function useSocketEvent<Event extends keyof RoomServerEvents>(
  socket: RoomSocket | null | undefined,
  event: Event,
  listener: RoomServerEvents[Event],
): void {
  const onEvent = useEffectEvent(listener as (...args: unknown[]) => void);
  useEffect(() => {
    const handler = (...args: unknown[]) => onEvent(...args);
    socket?.on(event as 'error', handler);
    return () => void socket?.off(event as 'error', handler);
  }, [socket, event]);
}

/** A resource that the room's socket keeps current. It is loaded again with each connection, since pushes got lost before. */
export function useLiveResource<T>(key: string | null, ask: (key: string) => Promise<T>): Resource<T> {
  const resource = useResource(key, ask);
  const { reload: load, update: change } = resource;
  const pendingLoads = useRef(0);
  const reload = useCallback(async () => {
    pendingLoads.current++;
    await load();
    pendingLoads.current--;
  }, [load]);
  const update = useCallback<Resource<T>['update']>(
    (next) => {
      change(next);
      // A change drops the answer on its way, which may hold what was missed.
      if (pendingLoads.current > 0) void reload();
    },
    [change, reload],
  );
  useRoomEvent('room-snapshot', reload);
  return { ...resource, reload, update };
}
