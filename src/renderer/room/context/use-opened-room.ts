import { useCallback, useEffect, useMemo, useRef, useState } from 'react';
import type { RoomInfo } from '../../../common/rooms';
import { platformConfig } from '../../api/platform';
import { openRoom, RoomOpenError } from '../../api/rooms';
import { usePoll } from '../../lib/on-view';
import { failureText } from '../../lib/resource';
import { forgetTeam } from '../../state/recent-teams';
import { asRoomInfo, getRoomSnapshot, rememberRoomSnapshot } from '../../state/room-snapshots';

const RETRY_MS = 5000;
const { offline } = platformConfig;

/** The server knows no such room (414: no id is that long), or doesn't let the person in. Any other failure may pass by itself. */
const isRefusal = (error: unknown) => error instanceof RoomOpenError && [403, 404, 414].includes(error.status);

/**
 * The room's record: the one that the window knows, else the offline copy, then the server's. Until the server has let the
 * person in it is asked again and again; when it refuses, no copy is shown either. `isChosenHere` is asked once.
 */
export function useOpenedRoom(roomId: string, isChosenHere: () => boolean) {
  const isChosen = useRef<boolean>(undefined);
  const [room, setRoom] = useState(() => getRoomSnapshot(roomId));
  const [state, setState] = useState<'opening' | 'open' | 'refused'>('opening');
  const [error, setError] = useState('');

  const show = useCallback((next: RoomInfo) => {
    rememberRoomSnapshot(next);
    setRoom(getRoomSnapshot(next.id));
  }, []);
  const refuse = useCallback(
    (reason = 'Team not found or you can’t join it') => {
      forgetTeam(roomId);
      setState('refused');
      setError(reason);
    },
    [roomId],
  );

  useEffect(() => {
    offline.touchRoom(roomId).catch(() => {});
    offline.getRoom(roomId).then(
      (copy) => copy && setRoom((known) => known ?? asRoomInfo(copy)),
      () => {},
    );
  }, [roomId]);

  const open = async () => {
    try {
      isChosen.current ??= isChosenHere();
      const opened = await openRoom(roomId, { isChosen: isChosen.current });
      setState('open');
      setError('');
      show(opened);
      offline.saveRooms([opened]).catch(() => {});
    } catch (failure) {
      if (isRefusal(failure)) refuse();
      else setError(failureText(failure));
    }
  };
  usePoll(open, state === 'opening' ? RETRY_MS : 0, roomId);

  // Whether a stopped one goes on, the server's answer tells.
  const known = useMemo(() => (room?.status === 'stopped' ? { ...room, status: 'active' } : room), [room]);
  return { room: state === 'open' ? room : known, state, error, show, refuse, open };
}
