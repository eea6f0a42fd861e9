import { useAnswers } from '../../chat/message/clarifying-questions-card';
import { ErrorNote, RefusalNote, useUnreadNote } from './refusal-note';
import type { ReturnNote } from './refusals';
import { useRoomContext } from './room-context';

/** Below a card in a chat: why what was pressed there wasn't done. */
export function CardRefusalNote({ messageId }: { messageId: string }) {
  const { roomId } = useRoomContext('roomId');
  const { notes } = useAnswers(roomId, messageId).value;
  return (
    <>
      <ErrorNote text={useUnreadNote(notes as ReturnNote[])?.sentence ?? ''} className="pl-0" />
      <RefusalNote owner={messageId} className="pl-0" />
    </>
  );
}
