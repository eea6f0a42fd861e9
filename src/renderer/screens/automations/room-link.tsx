import { Link } from '../../navigation/router';

export const RoomLink = ({ roomId, children }: { roomId: string; children: string }) => (
  <Link href={`/room/${encodeURIComponent(roomId)}`} className="text-accent-text hover:underline">
    {children}
  </Link>
);
