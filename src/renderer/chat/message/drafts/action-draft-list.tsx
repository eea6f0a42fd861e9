import { type ComponentProps, useMemo } from 'react';
import type { ActionDraft } from '../../../../common/chat';
import { discardActionDraft, sendActionDraft } from '../../../api/action-drafts';
import { Button } from '../../../kit/button';
import { createKeptState } from '../../../lib/kept-state';
import { failureText } from '../../../lib/resource';
import { useStore } from '../../../lib/store';
import { useAction } from '../../../lib/use-action';
import { useAuth } from '../../../state/auth';
import { changeDraft, getDraft, useDraftAt, useDraftKey } from '../../../state/drafts';
import { StrandedText } from '../../../widgets/drafts/draft-note';
import { ActionDraftCard } from './action-draft-card';
import { applyDraftEdits, type DraftArgs, draftFieldText, isActionDraftOpen } from './draft-fields';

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
  busy: boolean;
  error: string;
}

/** By draft. */
const cardOf = createKeptState<CardState>({ busy: false, error: '' });

/** The edited texts by field. */
const NO_EDITS = { edits: {} as Record<string, string> };

function update(id: string, change: Partial<CardState>): void {
  const card = cardOf(id);
  card.set({ ...card.get(), ...change });
}

const roomActions = (roomId: string): DraftActions => ({
  send: (draftId, args) => sendActionDraft(roomId, draftId, args),
  discard: (draftId) => discardActionDraft(roomId, draftId),
});

/** The drafts of a message or a run, each to be sent or discarded, or all sent in one go. */
export function ActionDraftList({ drafts, canSend, roomId, actions: given, onChange }: Props) {
  const userId = useAuth().user?.id;
  const all = useAction();
  const mine = useDraftKey('action:');
  const actions = given ?? (roomId ? roomActions(roomId) : undefined);
  if (drafts.length === 0 || !actions) return null;

  const attempt = async (id: string, fallback: string, request: () => Promise<ActionDraft>) => {
    update(id, { busy: true, error: '' });
    try {
      const answer = await request();
      onChange?.(answer);
      if (!isActionDraftOpen(answer.status)) changeDraft(mine + id, NO_EDITS, NO_EDITS);
      update(id, { busy: false });
    } catch (failure) {
      update(id, { busy: false, error: failureText(failure, fallback) });
    }
  };
  const send = ({ id, args }: ActionDraft) =>
    attempt(id, 'Failed to send', () =>
      actions.send(id, applyDraftEdits(args, new Map(Object.entries(getDraft(mine + id, NO_EDITS).edits)))),
    );

  const isForOthers = ({ accountOf }: ActionDraft) => accountOf !== undefined && accountOf.userId !== userId;
  const open = drafts.filter((draft) => isActionDraftOpen(draft.status) && !draft.isVoid && !isForOthers(draft));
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
      {drafts.map((draft) => (
        <KeptCard
          key={draft.id}
          editsKey={mine + draft.id}
          draft={draft}
          onSend={() => send(draft)}
          onDiscard={() => attempt(draft.id, 'Failed to discard', () => actions.discard(draft.id))}
          mayDecide={canSend}
          whyNotSend={
            !canSend
              ? 'Only the room owner or editors can send drafts'
              : draft.isVoid
                ? draft.error
                : isForOthers(draft)
                  ? `Only ${draft.accountOf!.name} can change and send this`
                  : undefined
          }
          busy={all.pending}
        />
      ))}
    </div>
  );
}

type KeptCardProps = Omit<ComponentProps<typeof ActionDraftCard>, 'edits' | 'onEdit' | 'error'> & { editsKey: string };

/** Only the card that is written in is drawn at each key. */
function KeptCard({ editsKey, draft, busy, ...rest }: KeptCardProps) {
  const card = useStore(cardOf(draft.id), (state) => state);
  const written = useDraftAt(editsKey, NO_EDITS);
  const { edits } = written.value;
  // Somebody else has decided on it while this person was writing.
  const isOver = (draft.status === 'sent' || draft.status === 'discarded') && !card.busy;
  const unsent = Object.entries(edits).filter(([field, text]) => text !== draftFieldText(draft.args[field]));
  return (
    <>
      <ActionDraftCard
        {...rest}
        {...card}
        draft={draft}
        edits={useMemo(() => new Map(Object.entries(edits)), [edits])}
        onEdit={(field, text) => written.change((now) => ({ edits: { ...now.edits, [field]: text } }))}
        busy={busy || card.busy}
      />
      {isOver && <StrandedText draft={written} text={unsent.map(([, text]) => text).join('\n\n')} />}
    </>
  );
}
