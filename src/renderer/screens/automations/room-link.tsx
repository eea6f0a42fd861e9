import { roomHref } from '../../navigation/room-href';
import { Link } from '../../navigation/router';

export const RoomLink = ({ roomId, children }: { roomId: string; children: string }) => (
  <Link href={roomHref(roomId)} className="text-accent-text hover:underline">
    {children}
  </Link>
);
