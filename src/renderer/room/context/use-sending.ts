import { useMemo } from 'react';
import type { ChatMessage } from '../../../common/chat';
import { useRoomContext } from './room-context';

/** What this person has sent and the room doesn't show yet, as it will stand there. */
export function useSending(): ChatMessage[] {
  const { roomId, sending, userId, userName } = useRoomContext('roomId', 'sending', 'userId', 'userName');
  return useMemo(() => {
    const messages = sending.flatMap(({ id, agentId, text, extras, attachments, at }): ChatMessage[] => {
      const { space, echo } = extras;
      const mine = { roomId, ts: at, role: 'user', senderUserId: userId, senderName: userName, attachments } as const;
      const sent = { ...mine, id, agentId, content: text, space };
      // A hand-off also stands in the chat where it was written.
      return echo ? [sent, { ...mine, id: `${id}-echo`, agentId: echo.agentId, content: echo.content }] : [sent];
    });
    const isFirst = ({ agentId, content }: ChatMessage, index: number) =>
      messages.findIndex((other) => other.agentId === agentId && other.content === content) === index;
    return messages.filter((message, index) => !message.id.endsWith('-echo') || isFirst(message, index));
  }, [sending, roomId, userId, userName]);
}
