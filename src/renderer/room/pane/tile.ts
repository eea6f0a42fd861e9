import { ROOM_CHAT_COLUMN_CLASS } from '../../kit/chat-column';
import { cn } from '../../lib/cn';
import { useOnView } from '../../lib/on-view';
import { useRoomContext, useRoomValue } from '../context/room-context';

/** Its margin below holds the composer's hints. */
export const TILE_COMPOSER_CLASS = cn(ROOM_CHAT_COLUMN_CLASS, 'flex flex-col gap-1 pb-6');

/** Whether the room is drawn small, as one of several on the Wall. */
export const useIsTile = (): boolean => useRoomValue(({ variant }) => variant === 'tile');

let lastUsedRoomId: string | null = null;

/** For the element round a tile. React passes on the events of the tile's menus too. */
export function tileUseHandlers(roomId: string) {
  const mark = () => {
    lastUsedRoomId = roomId;
  };
  return { onPointerDownCapture: mark, onFocusCapture: mark };
}

/** Tells whether a text that is handed over window-wide is meant for this room: of several tiles, the one used last. */
export function useIsAddressed(): () => boolean {
  const { roomId } = useRoomContext();
  const isOnView = useOnView();
  const isTile = useIsTile();
  return () => isOnView && (!isTile || lastUsedRoomId === roomId);
}
