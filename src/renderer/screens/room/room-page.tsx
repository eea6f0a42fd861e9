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
import { expectRichEditor } from '../../room/prompt/lazy-rich-editor';
import { isInSpace } from '../../room/spaces/unread';
import { useAuth } from '../../state/auth';
import { useDraftKey, useDraftName, writtenBelow } from '../../state/drafts';
import { useRoomSeen } from '../../state/notifications';
import { wasChosen } from '../../state/opened-by-itself';
import { isLostTeam, reloadOrgs, useOrgs } from '../../state/orgs-store';
import { rememberTeam } from '../../state/recent-teams';
import { LeftBehind } from '../../widgets/drafts/draft-note';
import { RoomShellSkeleton } from './room-shell-skeleton';

export function RoomPage() {
  const { id = '' } = useParams();
  // Its space comes first, or is a click away.
  useEffect(expectRichEditor, []);
  return <OpenedRoom key={id} roomId={id} />;
}

function OpenedRoom({ roomId }: { roomId: string }) {
  const { user } = useAuth();
  const mine = useDraftKey('');
  const key = mine + roomPlace(roomId);
  const { room, state, error, show, refuse, open } = useOpenedRoom(roomId, () => wasChosen(roomId));
  useDraftName(`room:${roomId}`, room?.name);
  useRoomSeen(state === 'open' ? roomId : null);
  useEffect(() => {
    if (state === 'open') rememberTeam(roomId);
  }, [state, roomId]);
  if (state === 'refused' || (error && !room))
    return <NoRoom roomId={roomId} orgId={room?.orgId} error={error} onRetry={open} />;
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
        const isWriter = [key, mine + messagesIn(room.orgId ?? '')].some((place) => writtenBelow(place).length > 0);
        return isWriter && refuse(reason);
      }}
    >
      <TeamNavProvider>
        <RoomChatPane />
        <RoomDrawers />
      </TeamNavProvider>
    </RoomProvider>
  );
}

const roomPlace = (roomId: string) => `room:${roomId}:`;
/** Direct messages are the same in all sessions of a workspace. */
const messagesIn = (orgId: string) => `${roomPlace(orgId)}dm:`;

/**
 * What the person wrote to people of teams that they are no longer in, of which no session opens any more, and in the team
 * whose session has closed under their keys.
 */
function LeftInTeams({ closedIn }: { closedIn?: string | null }) {
  const orgs = useOrgs();
  const key = useDraftKey('room:');
  const [teams] = useState(() => {
    const places = writtenBelow(key).map((at) => at.slice(key.length).split(':'));
    return [...new Set(places.flatMap(([orgId = '', kind]) => (kind === 'dm' ? orgId : [])))];
  });
  useEffect(() => {
    if (teams.length > 0) reloadOrgs().catch(() => {});
  }, [teams]);
  return teams
    .filter((orgId) => orgId === closedIn || isLostTeam(orgId, orgs))
    .map((orgId) => <LeftBehind key={orgId} place={messagesIn(orgId)} />);
}

interface NoRoomProps {
  roomId: string;
  /** Its workspace, if that is known. */
  orgId?: string | null;
  error: string;
  onRetry: () => Promise<void>;
}

function NoRoom({ roomId, orgId, error, onRetry }: NoRoomProps) {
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
      <div className="px-6">
        <LeftBehind place={roomPlace(roomId)} isMarkdown={isInSpace} />
        <LeftInTeams closedIn={orgId} />
      </div>
    </>
  );
}
