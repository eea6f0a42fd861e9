import { useMemo } from 'react';
import type { ChatMessage } from '../../../common/chat';
import { createStore, useStore } from '../../lib/store';
import { type Sending, sendingOver } from './deliveries';
import { useRoomContext } from './room-context';

const NONE = createStore<readonly Sending[]>([]);

/** What this person has sent and the room doesn't show yet, as it will stand there. */
export function useSending(): ChatMessage[] {
  const { roomId, socket, userId, userName } = useRoomContext('roomId', 'socket', 'userId', 'userName');
  const sending = useStore(socket ? sendingOver(socket) : NONE, (all) => all);
  return useMemo(() => {
    const messages = sending.flatMap(({ message, attachments, at }, index): ChatMessage[] => {
      const { agentId, text, extras } = message;
      const { space, echo } = extras;
      const mine = { roomId, ts: at, role: 'user', senderUserId: userId, senderName: userName, attachments } as const;
      const sent = { ...mine, id: `sending-${at}-${index}`, agentId, content: text, space };
      // A hand-off also stands in the chat where it was written.
      return echo ? [sent, { ...mine, id: `${sent.id}-echo`, agentId: echo.agentId, content: echo.content }] : [sent];
    });
    const isFirst = ({ agentId, content }: ChatMessage, index: number) =>
      messages.findIndex((other) => other.agentId === agentId && other.content === content) === index;
    return messages.filter((message, index) => !message.id.endsWith('-echo') || isFirst(message, index));
  }, [sending, roomId, userId, userName]);
}
