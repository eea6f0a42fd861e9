import { useState } from 'react';
import { openRoom } from '../../api/rooms';
import { Banner } from '../../kit/banner';
import { Button } from '../../kit/button';
import { failureText } from '../../lib/resource';
import { useRoomContext } from '../context/room-context';

/** A stopped session that nobody has chosen to go on with: the app has only opened it. */
export function StoppedNotice() {
  const { roomId, isStopped, onRoomInfo } = useRoomContext();
  const [error, setError] = useState('');
  const [isBusy, setIsBusy] = useState(false);
  if (!isStopped) return null;
  const goOn = async () => {
    setIsBusy(true);
    setError('');
    await openRoom(roomId, { isChosen: true }).then(onRoomInfo, (failure) =>
      setError(failureText(failure, 'Failed to open room')),
    );
    setIsBusy(false);
  };
  return (
    <Banner
      tone={error ? 'danger' : 'neutral'}
      action={
        <Button size="sm" busy={isBusy} onClick={goOn}>
          Go on
        </Button>
      }
    >
      {error || 'This session was stopped. It goes on as soon as you write.'}
    </Banner>
  );
}
