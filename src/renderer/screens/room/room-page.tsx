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
import { isSpaceChannel } from '../../room/spaces/unread';
import { useAuth } from '../../state/auth';
import { useDraftKey, writtenBelow } from '../../state/drafts';
import { useRoomSeen } from '../../state/notifications';
import { wasChosen } from '../../state/opened-by-itself';
import { rememberTeam } from '../../state/recent-teams';
import { LeftBehind } from '../../widgets/drafts/draft-note';
import { RoomShellSkeleton } from './room-shell-skeleton';

export function RoomPage() {
  const { id = '' } = useParams();
  return <OpenedRoom key={id} roomId={id} />;
}

function OpenedRoom({ roomId }: { roomId: string }) {
  const { user } = useAuth();
  const key = useDraftKey(roomPlace(roomId));
  const { room, state, error, show, refuse, open } = useOpenedRoom(roomId, () => wasChosen(roomId));
  useRoomSeen(state === 'open' ? roomId : null);
  useEffect(() => {
    if (state === 'open') rememberTeam(roomId);
  }, [state, roomId]);
  if (state === 'refused' || (error && !room)) return <NoRoom roomId={roomId} error={error} onRetry={open} />;
  if (!room) return <RoomShellSkeleton />;
  return (
    <RoomProvider
      roomId={roomId}
      userName={user?.name || 'Guest'}
      roomInfo={room}
      onRoomInfo={show}
      onKicked={(reason) => {
        // The connection may be refused a moment before the request is.
        if (state !== 'open') return refuse();
        return writtenBelow(key).length > 0 && refuse(reason);
      }}
    >
      <TeamNavProvider>
        <RoomChatPane />
        <RoomDrawers />
      </TeamNavProvider>
    </RoomProvider>
  );
}

const isInSpace = (chat: string) => isSpaceChannel(chat) || chat.startsWith('thread:');
const roomPlace = (roomId: string) => `room:${roomId}:`;

function NoRoom({ roomId, error, onRetry }: { roomId: string; error: string; onRetry: () => Promise<void> }) {
  const [isTrying, setIsTrying] = useState(false);
  const retry = async () => {
    setIsTrying(true);
    await onRetry();
    setIsTrying(false);
  };
  return (
    <>
      <DeadEnd reason={error}>
        <Button busy={isTrying} onClick={retry}>
          {isTrying ? 'Trying…' : 'Try again'}
        </Button>
        <ButtonLink href="/dashboard?all=1" variant="ghost">
          ← All teams
        </ButtonLink>
      </DeadEnd>
      <LeftBehind place={roomPlace(roomId)} isMarkdown={isInSpace} />
    </>
  );
}
