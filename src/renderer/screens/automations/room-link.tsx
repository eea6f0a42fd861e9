import { roomHref } from '../../navigation/room-href';
import { Link } from '../../navigation/router';
import { openRoomOnAgent } from '../../room/context/view-prefs';

interface Props {
  roomId: string;
  /** Whose chat the room opens on. */
  agentId?: string;
  children: string;
}

export const RoomLink = ({ roomId, agentId, children }: Props) => (
  <Link
    href={roomHref(roomId)}
    onClick={() => agentId && openRoomOnAgent(roomId, agentId)}
    className="text-accent-text hover:underline"
  >
    {children}
  </Link>
);
