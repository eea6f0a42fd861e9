import { memo, useCallback, useEffect, useState } from 'react';
import type { RoomInfo } from '../../../../common/rooms';
import { ReadingPlaces } from '../../../chat/list/reading-place';
import { Button } from '../../../kit/button';
import { showToast } from '../../../kit/toast';
import { cn } from '../../../lib/cn';
import { TabActiveProvider, useTabActive } from '../../../lib/on-view';
import { RoomProvider } from '../../../room/context/room-provider';
import { useOpenedRoom } from '../../../room/context/use-opened-room';
import { RoomDrawers } from '../../../room/drawers/room-drawers';
import { RoomChatPane } from '../../../room/pane/room-chat-pane';
import { tileUseHandlers } from '../../../room/pane/tile';
import { useRoomSeen } from '../../../state/notifications';

interface Props {
  roomId: string;
  userName: string;
  /** "hidden" is behind the focused one. */
  place: 'grid' | 'focused' | 'hidden';
  onFocus: (roomId: string | null) => void;
  onRemove: (roomId: string) => void;
  onOpened: (room: RoomInfo) => void;
}

/** The Wall shows its rooms as they are; to go on with a stopped one people write in it. */
const isNeverChosen = () => false;

/** One room of the Wall. It keeps its elements in every place, and with them its connection, draft and scroll position. */
export const BoardRoomSlot = memo(function BoardRoomSlot(props: Props) {
  const { roomId, userName, place, onFocus, onRemove, onOpened } = props;
  // Outside the provider below, so that a tile that starts hidden opens its room too.
  const { room, state, error, show, refuse, open } = useOpenedRoom(roomId, isNeverChosen);
  const name = room?.name;
  useEffect(() => {
    if (room) onOpened(room);
  }, [room, onOpened]);
  const isShown = useTabActive() && place !== 'hidden';
  useRoomSeen(state === 'open' && isShown ? roomId : null);
  const isFocused = place === 'focused';
  const toggleFocus = useCallback(() => onFocus(isFocused ? null : roomId), [onFocus, isFocused, roomId]);
  const remove = useCallback(() => onRemove(roomId), [onRemove, roomId]);
  const putOut = (reason?: string) => {
    if (reason) showToast(`${name}: ${reason}`);
    remove();
  };
  // In front, a room with several agents shows them side by side, each in a transcript of its own.
  const [readingPlaces] = useState(() => new Map());
  const failure = state === 'refused' ? 'Can’t join this session' : error;
  return (
    // The cell keeps its place in the grid while its tile is in front, so the others keep their sizes.
    <div className="min-h-0 min-w-0">
      <section
        data-tile={roomId}
        aria-label={name}
        aria-hidden={place === 'hidden' || undefined}
        className={cn(
          'flex size-full overflow-hidden bg-page',
          isFocused ? 'absolute inset-0 z-10' : 'isolate [container-type:size]',
          place === 'grid' && 'rounded-lg ring-1 ring-line',
          place === 'hidden' && '[content-visibility:hidden]',
        )}
        {...tileUseHandlers(roomId)}
      >
        <TabActiveProvider active={isShown}>
          {room && state !== 'refused' ? (
            <RoomProvider
              roomId={roomId}
              userName={userName}
              roomInfo={room}
              onRoomInfo={show}
              variant={isFocused ? 'focus' : 'tile'}
              homeHref="/wall"
              onHome={isFocused ? toggleFocus : undefined}
              onExpand={isFocused ? undefined : toggleFocus}
              onRemove={remove}
              // The connection may be refused a moment before the request is.
              onKicked={state === 'open' ? putOut : refuse}
            >
              <ReadingPlaces value={readingPlaces}>
                <RoomChatPane />
              </ReadingPlaces>
              {isFocused && <RoomDrawers />}
            </RoomProvider>
          ) : (
            <ClosedTile failure={failure} onRetry={state === 'opening' ? open : undefined} onRemove={remove} />
          )}
        </TabActiveProvider>
      </section>
    </div>
  );
});

function ClosedTile({ failure, onRetry, onRemove }: { failure: string; onRetry?: () => void; onRemove: () => void }) {
  if (!failure) return <p className="animate-late m-auto text-muted">Loading session…</p>;
  return (
    <div className="m-auto flex flex-col items-center gap-3 p-4">
      <p role="alert" className="text-center text-danger-text">
        {failure}
      </p>
      <div className="flex gap-2">
        {onRetry && (
          <Button size="sm" onClick={onRetry}>
            Try again
          </Button>
        )}
        <Button size="sm" onClick={onRemove}>
          Remove
        </Button>
      </div>
    </div>
  );
}
