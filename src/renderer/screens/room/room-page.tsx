import { useEffect, useState } from 'react';
import { useParams } from '../../api/tab-nav';
import { Button } from '../../kit/button';
import { ButtonLink } from '../../kit/button-link';
import { DeadEnd } from '../../kit/dead-end';
import { RoomProvider } from '../../room/context/room-provider';
import { useOpenedRoom } from '../../room/context/use-opened-room';
import { RoomDrawers } from '../../room/drawers/room-drawers';
import { RoomChatPane } from '../../room/pane/room-chat-pane';
import { TeamNavProvider } from '../../room/pane/team-nav-provider';
import { useAuth } from '../../state/auth';
import { useRoomSeen } from '../../state/notifications';
import { wasChosen } from '../../state/opened-by-itself';
import { rememberTeam } from '../../state/recent-teams';
import { RoomShellSkeleton } from './room-shell-skeleton';

export function RoomPage() {
  const { id = '' } = useParams();
  return <OpenedRoom key={id} roomId={id} />;
}

function OpenedRoom({ roomId }: { roomId: string }) {
  const { user } = useAuth();
  const { room, state, error, show, refuse, open } = useOpenedRoom(roomId, () => wasChosen(roomId));
  useRoomSeen(state === 'open' ? roomId : null);
  useEffect(() => {
    if (state === 'open') rememberTeam(roomId);
  }, [state, roomId]);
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
        <RoomDrawers />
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
    <DeadEnd reason={error}>
      <Button busy={isTrying} onClick={retry}>
        {isTrying ? 'Trying…' : 'Try again'}
      </Button>
      <ButtonLink href="/dashboard?all=1" variant="ghost">
        ← All teams
      </ButtonLink>
    </DeadEnd>
  );
}
