import { useCallback } from 'react';
import { useRoomContext } from '../context/room-context';
import type { SpacePerson } from './space-context';
import { messagesForPost, type SpaceSendInput } from './space-send';

/**
 * Sends what stands in the composer with the draft `chat`, or answers why not. When the server refuses it later, or the
 * connection loses it, the text is back in that draft and `onReturned` gets the reason.
 */
export type SpaceSend = (
  chat: string,
  input: SpaceSendInput,
  onReturned: (reason: string) => void,
) => string | undefined;

export function useSpaceSend(people: readonly SpacePerson[], spaceId: string): SpaceSend {
  const room = useRoomContext('agents', 'statusByAgent', 'myRole', 'controlMode', 'drivingAgentIds', 'sendFromDraft');
  return useCallback(
    (chat, input, onReturned) => {
      const messages = messagesForPost(room, people, spaceId, input);
      if (typeof messages === 'string') return messages;
      return room.sendFromDraft(chat, messages, onReturned) ? undefined : 'Reconnecting…';
    },
    [room, people, spaceId],
  );
}
