import type { ActionDraft } from '../../../../common/chat';
import { discardActionDraft, sendActionDraft } from '../../../api/action-drafts';
import { Button } from '../../../kit/button';
import { failureText } from '../../../lib/resource';
import { createStore, useStore } from '../../../lib/store';
import { useAction } from '../../../lib/use-action';
import { ActionDraftCard } from './action-draft-card';
import { applyDraftEdits, type DraftArgs, type DraftEdits, isActionDraftOpen } from './draft-fields';

export interface DraftActions {
  send: (draftId: string, args: DraftArgs) => Promise<ActionDraft>;
  discard: (draftId: string) => Promise<ActionDraft>;
}

interface Props {
  drafts: ActionDraft[];
  canSend: boolean;
  /** Without `actions`, the drafts are this room's. */
  roomId?: string;
  actions?: DraftActions;
  /** Gets each draft that a request returned. A room needs none: its message is pushed again. */
  onChange?: (draft: ActionDraft) => void;
}

interface CardState {
  edits: DraftEdits;
  busy: boolean;
  error: string;
}

const UNTOUCHED: CardState = { edits: new Map(), busy: false, error: '' };

/** By draft, for as long as the window lives: what was written outlasts a look at another chat. */
const cards = createStore<ReadonlyMap<string, CardState>>(new Map());

const roomActions = (roomId: string): DraftActions => ({
  send: (draftId, args) => sendActionDraft(roomId, draftId, args),
  discard: (draftId) => discardActionDraft(roomId, draftId),
});

/** The drafts of a message or a run, each to be sent or discarded, or all sent in one go. */
export function ActionDraftList({ drafts, canSend, roomId, actions: given, onChange }: Props) {
  const held = useStore(cards, (all) => all);
  const all = useAction();
  const actions = given ?? (roomId ? roomActions(roomId) : undefined);
  if (drafts.length === 0 || !actions) return null;

  const cardOf = (id: string) => held.get(id) ?? UNTOUCHED;
  const update = (id: string, change: Partial<CardState>) => {
    const latest = cards.get();
    cards.set(new Map(latest).set(id, { ...(latest.get(id) ?? UNTOUCHED), ...change }));
  };
  const attempt = async (id: string, fallback: string, request: () => Promise<ActionDraft>) => {
    update(id, { busy: true, error: '' });
    try {
      const answer = await request();
      onChange?.(answer);
      update(id, { busy: false });
    } catch (failure) {
      update(id, { busy: false, error: failureText(failure, fallback) });
    }
  };
  const send = ({ id, args }: ActionDraft) =>
    attempt(id, 'Failed to send', () => actions.send(id, applyDraftEdits(args, cardOf(id).edits)));

  const open = drafts.filter(({ status }) => isActionDraftOpen(status));
  const sendAll = () =>
    all.run(async () => {
      for (const draft of open) await send(draft);
    });
  return (
    <div className="mt-1 flex max-w-2xl flex-col gap-2">
      {open.length > 1 && (
        <div className="flex items-center gap-2 rounded-md border border-warning-line bg-warning-soft py-1.5 pr-2 pl-3.5 text-ui text-warning-text">
          <span className="flex-1">{open.length} drafts waiting for review</span>
          <Button size="sm" busy={all.pending} disabled={!canSend} onClick={sendAll}>
            Send all ({open.length})
          </Button>
        </div>
      )}
      {drafts.map((draft) => {
        const { id } = draft;
        const { edits, busy, error } = cardOf(id);
        return (
          <ActionDraftCard
            key={id}
            draft={draft}
            edits={edits}
            onEdit={(field, text) => update(id, { edits: new Map(edits).set(field, text) })}
            onSend={() => send(draft)}
            onDiscard={() => attempt(id, 'Failed to discard', () => actions.discard(id))}
            canSend={canSend}
            busy={busy || all.pending}
            error={error}
          />
        );
      })}
    </div>
  );
}
