import { showToast } from '../../kit/toast';
import type { LiveRoom } from '../live/live-room';
import { draftKey } from './drafts';
import { besideDraft, type Refusal, refusalAt, refusalFrom } from './refusals';
import type { RoomStore } from './room-store';

export type RefusalPlaces = ReturnType<typeof refusalPlaces>;

/** Where a room says why something wasn't done. */
export function refusalPlaces(room: LiveRoom, { getView }: RoomStore) {
  const keyOf = (chat: string | null) => draftKey(getView().userId ?? '', room.id, chat ?? '');

  /** The composer of a chat says why something was refused; whoever has turned elsewhere by then is told there as well. */
  function tellElsewhere(chat: string | null, sentence: string): void {
    if (!refusalAt(keyOf(chat)).isOnView()) showToast(sentence, 'danger');
  }
  /** Has the chat's composer say why something beside its text wasn't done for the agent. */
  function refuseBeside(chat: string | null, reason: unknown, more?: Parameters<typeof refusalFrom>[3]): void {
    const refusal = refusalFrom(getView(), reason, chat ? [chat] : [], more);
    refusalAt(besideDraft(keyOf(chat))).set(refusal);
    tellElsewhere(chat, refusal.text);
  }
  /** The same for a card in the transcript or above it. */
  const refuseOn = (cardId: string, agentId: string | undefined, isOpen: Refusal['holds']) => (reason: Error) =>
    refusalAt(cardId).set(
      refusalFrom(getView(), reason, agentId ? [agentId] : [], {
        // What somebody else has decided meanwhile is news until the agent has done it.
        holds: (view) => isOpen(view) || view.statusByAgent[agentId ?? ''] === 'running',
      }),
    );
  return { keyOf, tellElsewhere, refuseBeside, refuseOn };
}
