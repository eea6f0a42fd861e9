import { useMemo } from 'react';
import type { ChatMessage } from '../../../common/chat';
import { batchOf, messageIdIn } from '../../../common/message-id';
import { useRoomContext } from './room-context';

/** What this person has sent and the room doesn't show yet, as it will stand there. */
export function useSending(): ChatMessage[] {
  const { roomId, sending, userId, userName } = useRoomContext();
  return useMemo(() => {
    const messages = sending.flatMap(({ id, agentId, text, extras, attachments, at }): ChatMessage[] => {
      const { space, echo } = extras;
      const mine = { roomId, ts: at, role: 'user', senderUserId: userId, senderName: userName, attachments } as const;
      const sent = { ...mine, id, agentId, content: text, space };
      // A hand-off also stands in the chat where it was written, once for all who get it.
      return echo ? [sent, { ...mine, ...echo, id: messageIdIn(batchOf(id), echo) }] : [sent];
    });
    return [...new Map(messages.map((message) => [message.id, message])).values()];
  }, [sending, roomId, userId, userName]);
}
