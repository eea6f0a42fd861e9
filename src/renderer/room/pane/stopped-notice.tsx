import { openRoom } from '../../api/rooms';
import { Banner } from '../../kit/banner';
import { Button } from '../../kit/button';
import { useAction } from '../../lib/use-action';
import { useRoomContext } from '../context/room-context';

/** A stopped session that nobody has chosen to go on with: the app has only opened it. */
export function StoppedNotice() {
  const { roomId, isStopped, onRoomInfo } = useRoomContext();
  const { run, pending, error } = useAction(null, 'Failed to open room');
  if (!isStopped) return null;
  // The room has to know it also when this notice is gone by then.
  const goOn = () => run(() => openRoom(roomId, { isChosen: true }).then(onRoomInfo));
  return (
    <Banner
      tone={error ? 'danger' : 'neutral'}
      action={
        <Button size="sm" busy={pending} onClick={goOn}>
          Go on
        </Button>
      }
    >
      {error || 'This session was stopped. It goes on as soon as you write.'}
    </Banner>
  );
}
