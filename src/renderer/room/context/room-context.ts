import { createContext, useContext, useRef, useSyncExternalStore } from 'react';
import type { RoomCommands } from './room-commands';
import type { RoomStore } from './room-store';
import type { RoomView } from './room-view';

/** All that the parts of a room read and do. */
export type RoomContextValue = RoomView & RoomCommands;

interface OpenRoom {
  store: RoomStore;
  commands: RoomCommands;
}

/** Stays the same for as long as the room is open: what it holds is read field by field. */
export const RoomContext = createContext<OpenRoom | null>(null);

function useRoom(): OpenRoom {
  const room = useContext(RoomContext);
  if (!room) throw new Error('useRoomContext must be used within RoomProvider');
  return room;
}

const read = ({ store, commands }: OpenRoom, field: string): unknown =>
  field in commands ? commands[field as keyof RoomCommands] : store.getView()[field as keyof RoomView];

/**
 * The room for one reader: each field as it was when they first looked at it, and which ones they have looked at. It holds
 * nothing else, as a reader may keep it for hours, so its fields can't be listed or spread.
 */
function recordFor(room: OpenRoom) {
  const seen = new Map<string, unknown>();
  const get = (_: object, field: string) => {
    if (!seen.has(field)) seen.set(field, read(room, field));
    return seen.get(field);
  };
  const ownKeys = () => {
    throw new Error('Read each field of useRoomContext by its name. They can’t be listed or spread.');
  };
  return { room, seen, record: new Proxy({}, { get, ownKeys }) as RoomContextValue };
}

/** The open room. The caller is drawn again, with a new record, when a field changes that was read, and for nothing else. */
export function useRoomContext(): RoomContextValue {
  const room = useRoom();
  const held = useRef<ReturnType<typeof recordFor>>(null);
  return useSyncExternalStore(room.store.subscribe, () => {
    const isCurrent =
      held.current?.room === room && [...held.current.seen].every(([field, value]) => read(room, field) === value);
    if (!isCurrent) held.current = recordFor(room);
    return held.current!.record;
  });
}

/** One thing worked out of the open room; `select` must not build anything new. */
export function useRoomValue<T>(select: (view: RoomView) => T): T {
  const { store } = useRoom();
  return useSyncExternalStore(store.subscribe, () => select(store.getView()));
}

/** Back to when the room's messages are here without a gap; 0 while there are none. */
export const useReachedTs = (): number =>
  useRoomValue(({ historyReachedTs, messages }) => historyReachedTs ?? messages[0]?.ts ?? 0);

/** Viewers read and post. They are offered nothing that hands work to an agent. */
export const useIsViewer = (): boolean => useRoomValue(({ myRole }) => myRole === 'viewer');
