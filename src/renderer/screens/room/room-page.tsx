import { useCallback, useEffect, useState } from 'react';
import type { RoomInfo } from '../../../common/rooms';
import { platformConfig } from '../../api/platform';
import { openRoom, RoomOpenError } from '../../api/rooms';
import { useParams } from '../../api/tab-nav';
import { Button } from '../../kit/button';
import { usePoll } from '../../lib/on-view';
import { Link } from '../../navigation/router';
import { RoomProvider } from '../../room/context/room-provider';
import { RoomChatPane } from '../../room/pane/room-chat-pane';
import { TeamNavProvider } from '../../room/pane/team-nav-provider';
import { useAuth } from '../../state/auth';
import { useRunsSeen } from '../../state/notifications';
import { forgetTeam, rememberTeam } from '../../state/recent-teams';
import { getRoomSnapshot, rememberRoomSnapshot } from '../../state/room-snapshots';
import { RoomShellSkeleton } from './room-shell-skeleton';

const RETRY_MS = 5000;
const { offline } = platformConfig;

/** The server knows no such room, or doesn't let the person in. Any other failure may pass by itself. */
const isRefusal = (error: unknown) => error instanceof RoomOpenError && (error.status === 403 || error.status === 404);

/**
 * The room's record: the one that the window knows, else the offline copy, then the server's. Until the server has let the
 * person in it is asked again and again; when it refuses, no copy is shown either.
 */
function useOpenedRoom(roomId: string) {
  const [room, setRoom] = useState(() => getRoomSnapshot(roomId));
  const [state, setState] = useState<'opening' | 'open' | 'refused'>('opening');
  const [error, setError] = useState('');

  const show = useCallback((next: RoomInfo) => {
    rememberRoomSnapshot(next);
    setRoom(next);
  }, []);
  const refuse = useCallback(() => {
    forgetTeam(roomId);
    setState('refused');
    setError('Team not found or you can’t join it');
  }, [roomId]);

  useEffect(() => {
    offline.touchRoom(roomId).catch(() => {});
    offline.getRoom(roomId).then(
      (copy) => copy && setRoom((known) => known ?? copy),
      () => {},
    );
  }, [roomId]);

  const open = async () => {
    try {
      const opened = await openRoom(roomId);
      setState('open');
      setError('');
      show(opened);
      rememberTeam(roomId);
      offline.saveRooms([opened]).catch(() => {});
    } catch (failure) {
      if (isRefusal(failure)) refuse();
      else setError(failure instanceof RoomOpenError ? failure.message : 'The server can’t be reached.');
    }
  };
  usePoll(open, state === 'opening' ? RETRY_MS : 0, roomId);

  return { room, state, error, show, refuse, open };
}

export function RoomPage() {
  const { id = '' } = useParams();
  return <OpenedRoom key={id} roomId={id} />;
}

function OpenedRoom({ roomId }: { roomId: string }) {
  const { user } = useAuth();
  const { room, state, error, show, refuse, open } = useOpenedRoom(roomId);
  useRunsSeen(state === 'open' ? roomId : null);
  if (state === 'refused' || (error && !room)) return <NoRoom error={error} onRetry={open} />;
  if (!room) return <RoomShellSkeleton />;
  return (
    <RoomProvider
      roomId={roomId}
      userName={user?.name || 'Guest'}
      roomInfo={room}
      onRoomInfo={show}
      // The connection may be refused a moment before the request is.
      onKicked={state === 'open' ? undefined : refuse}
    >
      <TeamNavProvider>
        <RoomChatPane />
      </TeamNavProvider>
    </RoomProvider>
  );
}

function NoRoom({ error, onRetry }: { error: string; onRetry: () => Promise<void> }) {
  const [isTrying, setIsTrying] = useState(false);
  const retry = async () => {
    setIsTrying(true);
    await onRetry();
    setIsTrying(false);
  };
  return (
    <div className="flex h-full flex-col items-center justify-center gap-4 p-6">
      <p role="alert" className="text-secondary">
        {error}
      </p>
      <div className="flex items-center gap-2">
        <Button busy={isTrying} onClick={retry}>
          {isTrying ? 'Trying…' : 'Try again'}
        </Button>
        <Link
          href="/dashboard?all=1"
          className="rounded-md px-3 py-1.5 text-ui text-secondary transition-colors hover:bg-control hover:text-ink"
        >
          ← All teams
        </Link>
      </div>
    </div>
  );
}
