import { useCallback } from 'react';
import { useRoomContext } from '../context/room-context';
import type { SpacePerson } from './space-context';
import { messagesForPost, type SpaceSendInput } from './space-send';

/**
 * Sends what stands in the composer with the draft `chat`; false keeps it there. When the server refuses it later, or the
 * connection loses it, it is back in that draft. In both cases the composer says why.
 */
export type SpaceSend = (chat: string, input: SpaceSendInput) => boolean;

export function useSpaceSend(people: readonly SpacePerson[], spaceId: string): SpaceSend {
  const { sendFromDraft } = useRoomContext();
  return useCallback(
    (chat, input) =>
      sendFromDraft(chat, (view, written) => messagesForPost(view, people, spaceId, { ...input, ...written }), input),
    [sendFromDraft, people, spaceId],
  );
}
