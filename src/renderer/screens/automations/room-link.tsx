import { agentHref } from '../../../common/room-link';
import { roomHref } from '../../navigation/room-href';
import { Link } from '../../navigation/router';

interface Props {
  roomId: string;
  /** Whose chat the room opens on. */
  agentId?: string;
  children: string;
}

export const RoomLink = ({ roomId, agentId, children }: Props) => (
  <Link href={agentId ? agentHref(roomId, agentId) : roomHref(roomId)} className="text-accent-text hover:underline">
    {children}
  </Link>
);
