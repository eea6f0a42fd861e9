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

const read = ({ store, commands }: OpenRoom, field: keyof RoomContextValue): unknown =>
  field in commands ? commands[field as keyof RoomCommands] : store.getView()[field as keyof RoomView];

/** The named fields of the open room. The caller is drawn again when one of them changes, and for nothing else. */
export function useRoomContext<Field extends keyof RoomContextValue>(
  ...fields: Field[]
): Pick<RoomContextValue, Field> {
  const room = useRoom();
  const held = useRef<Record<string, unknown>>({});
  const record = useSyncExternalStore(room.store.subscribe, () => {
    const isSame = fields.every((field) => field in held.current && held.current[field] === read(room, field));
    if (!isSame) held.current = Object.fromEntries(fields.map((field) => [field, read(room, field)]));
    return held.current;
  });
  return record as Pick<RoomContextValue, Field>;
}

/** One thing worked out of the open room; `select` must not build anything new. */
export function useRoomValue<T>(select: (view: RoomView) => T): T {
  const { store } = useRoom();
  return useSyncExternalStore(store.subscribe, () => select(store.getView()));
}

/** Viewers read and post. They are offered nothing that hands work to an agent. */
export const useIsViewer = (): boolean => useRoomValue(({ myRole }) => myRole === 'viewer');
