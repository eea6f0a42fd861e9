import { desktop } from '../../api/platform';
import { isAway } from '../../lib/no-answer';
import { failureText } from '../../lib/resource';
import { createStore, type Store } from '../../lib/store';
import { idsFor } from '../../state/sent-texts';
import { holdSent } from '../../state/stored-drafts';
import { clearRoomDraft, getRoomDraft } from '../context/drafts';
import { noteOnTheWay, type ReturnNote } from '../context/refusals';
import { MAY_HAVE_ARRIVED, NO_LINE } from '../live/outbox';

interface SentDm {
  id: string;
  content: string;
  at: number;
  /** Lies beside it if its writer leaves. */
  note: ReturnNote;
  settle: ReturnType<typeof holdSent>;
}

const HELD_BACK = 'This waited for the message before it, and wasn’t sent.';

/** By the draft that they were written in. */
const onTheirWay = new Map<string, Store<readonly SentDm[]>>();

/** What is on its way from there, the oldest first, whichever conversation is open by now. */
export function sendingFrom(draft: string): Store<readonly SentDm[]> {
  const store = onTheirWay.get(draft) ?? createStore<readonly SentDm[]>([]);
  onTheirWay.set(draft, store);
  return store;
}

/** Puts all of them back in front of what was typed on: none may overtake the first, and the others never went. */
function returnSent(draft: string, why: Partial<ReturnNote> = {}): void {
  const store = sendingFrom(draft);
  const lost = store.get();
  store.set([]);
  for (const [index, { content, note, settle }] of lost.entries()) {
    const reason = index === 0 ? why : { sentence: HELD_BACK, sent: undefined };
    settle({ text: content, notes: [{ ...note, ...reason }] });
  }
}

// What waits behind the first must not go out in the name of the next person, and a window that closes learns no more.
const returnAllSent = () => {
  for (const draft of onTheirWay.keys()) returnSent(draft);
};
desktop.auth.onChange(returnAllSent);
window.addEventListener('pagehide', returnAllSent);

/** Sends a text from its draft once those before it have arrived. What never does is there again, with the reason. */
export async function sendInTurn(
  draft: string,
  content: string,
  takesMessageIds: boolean,
  send: (content: string, id: string) => Promise<unknown>,
): Promise<void> {
  const [id = ''] = idsFor([{ draft, content }], getRoomDraft(draft).notes);
  const note = noteOnTheWay({ takesMessageIds }, { ids: [id], written: { text: content } });
  const settle = holdSent(draft, { text: content, notes: [note] });
  clearRoomDraft(draft);
  const store = sendingFrom(draft);
  store.set([...store.get(), { id, content, at: Date.now(), note, settle }]);
  if (store.get().length > 1) return;
  for (let first = store.get()[0]; first; first = store.get()[0]) {
    let why: Partial<ReturnNote> | null = null;
    try {
      await send(first.content, first.id);
    } catch (error) {
      if (isAway(error)) why = { sentence: takesMessageIds ? NO_LINE : MAY_HAVE_ARRIVED };
      else why = { sentence: failureText(error, 'Failed to send'), sent: undefined };
    }
    // It went back to its writer meanwhile.
    if (store.get()[0] !== first) return;
    if (why) return returnSent(draft, why);
    first.settle();
    store.set(store.get().slice(1));
  }
}
