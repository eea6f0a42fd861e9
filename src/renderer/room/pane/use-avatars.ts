import { useMemo } from 'react';
import type { SenderAvatar } from '../../chat/message/message-bubble';
import { useRoomValue } from '../context/room-context';

/** The pictures of the room's people; another function only when one of them changed. */
export function useAvatars(): (userId: string | undefined, name: string) => SenderAvatar {
  // The list itself is a new one whenever somebody comes or goes.
  const known = useRoomValue(({ liveMembers }) =>
    JSON.stringify(liveMembers.map(({ userId, name, avatarUrl }) => [userId, { name, avatarUrl }])),
  );
  return useMemo(() => {
    const people = new Map<string, SenderAvatar>(JSON.parse(known));
    return (userId, name) => people.get(userId ?? '') ?? { name };
  }, [known]);
}
