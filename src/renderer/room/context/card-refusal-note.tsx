import { useEffect } from 'react';
import { useAnswers } from '../../chat/message/clarifying-questions-card';
import { RefusalNote } from './refusal-note';
import { useRoomValue } from './room-context';
import type { RoomView } from './room-view';

/** Whether the room shows answers of this person to those questions. */
function hasAnswered({ messages, userId }: RoomView, messageId: string): boolean {
  const asked = messages.find(({ id }) => id === messageId);
  return messages.some(
    ({ role, senderUserId, ts, content }) =>
      role === 'user' &&
      senderUserId === userId &&
      ts > (asked?.ts ?? Infinity) &&
      asked?.questions?.some(({ question }) => content.includes(`**${question}**\n`)),
  );
}

/** Below a card in a chat: why what was pressed there wasn't done. */
export function CardRefusalNote({ messageId }: { messageId: string }) {
  const answers = useAnswers(messageId);
  const { isInDoubt } = answers.value;
  const haveArrived = useRoomValue((view) => isInDoubt && hasAnswered(view, messageId));
  useEffect(() => {
    if (haveArrived) answers.discard();
  }, [haveArrived, answers]);
  return <RefusalNote owner={messageId} className="pl-0" />;
}
