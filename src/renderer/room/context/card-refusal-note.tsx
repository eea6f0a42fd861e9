import { useAnswers } from '../../chat/message/clarifying-questions-card';
import { RefusalNote, ReturnNotes } from './refusal-note';
import type { ReturnNote } from './refusals';
import { useRoomContext } from './room-context';

/** Below a card in a chat: why what was pressed there wasn't done. */
export function CardRefusalNote({ messageId }: { messageId: string }) {
  const { roomId } = useRoomContext();
  const { value, change } = useAnswers(roomId, messageId);
  return (
    <>
      <ReturnNotes notes={value.notes as ReturnNote[]} onRead={(notes) => change({ notes })} className="mt-1 pl-0" />
      <RefusalNote owner={messageId} className="mt-1 pl-0" />
    </>
  );
}
