import { useAnswers } from '../../chat/message/clarifying-questions-card';
import { ErrorNote, RefusalNote, useSettledNote } from './refusal-note';
import type { ReturnNote } from './refusals';
import { useRoomContext } from './room-context';

/** Below a card in a chat: why what was pressed there wasn't done. */
export function CardRefusalNote({ messageId }: { messageId: string }) {
  const { roomId } = useRoomContext('roomId');
  const [note] = useAnswers(roomId, messageId).value.notes as ReturnNote[];
  return (
    <>
      <ErrorNote text={useSettledNote(note)?.sentence ?? ''} className="pl-0" />
      <RefusalNote owner={messageId} className="pl-0" />
    </>
  );
}
