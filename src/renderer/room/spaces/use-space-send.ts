import { useCallback, useLayoutEffect, useRef } from 'react';
import { nameSome } from '../../../common/names';
import { draftKey } from '../context/drafts';
import type { MentionOption } from '../context/mentions';
import { besideDraft, refusalAt } from '../context/refusals';
import { useRoomContext } from '../context/room-context';
import type { SpacePerson } from './space-context';
import { calledInVain, messagesForPost, type SpaceSendInput } from './space-send';
import { useTeamNav } from './team-nav';

/**
 * Sends what stands in the composer with the draft `chat`; false keeps it there. When the server refuses it later, or the
 * connection loses it, it is back in that draft. In both cases the composer says why.
 */
export type SpaceSend = (chat: string, input: SpaceSendInput) => boolean;

export function useSpaceSend(
  people: readonly SpacePerson[],
  options: readonly MentionOption[],
  spaceId: string,
): SpaceSend {
  const { roomId, userId = '', sendFromDraft } = useRoomContext();
  const colleagues = useTeamNav()?.dm.conversations;
  /** Read at a send only, so that a direct message renders no post. */
  const named = useRef({ options, colleagues });
  useLayoutEffect(() => {
    named.current = { options, colleagues };
  });
  return useCallback(
    (chat, input) => {
      const read: Parameters<typeof sendFromDraft>[1] = (view, written) =>
        messagesForPost(view, people, spaceId, { ...input, ...written });
      if (!sendFromDraft(chat, read, input)) return false;
      const { options, colleagues = [] } = named.current;
      const missed = calledInVain(input.text, options, colleagues);
      if (missed.length > 0) {
        const text = `This didn’t notify ${nameSome(missed)}. Whoever can be mentioned here stands in the @ menu.`;
        refusalAt(besideDraft(draftKey(userId, roomId, chat))).set({ text, holds: () => true });
      }
      return true;
    },
    [sendFromDraft, people, spaceId, userId, roomId],
  );
}
