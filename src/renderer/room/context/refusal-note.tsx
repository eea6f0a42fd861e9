import { X } from 'lucide-react';
import { useEffect, useEffectEvent, useMemo } from 'react';
import { fetchWorkspaceGit } from '../../api/agent-workspace';
import { fetchMachines } from '../../api/machines';
import { IconButton } from '../../kit/icon-button';
import { ScrollBox } from '../../kit/scroll-box';
import { cn } from '../../lib/cn';
import { isAway } from '../../lib/no-answer';
import { usePoll } from '../../lib/on-view';
import { useStore } from '../../lib/store';
import { whatIsBack } from '../../state/sent-texts';
import { useAwayHere } from '../../state/worker-status';
import { PausedNotice } from '../../widgets/machines/paused-notice';
import { changeRoomDraft, draftKey, isEmpty, useRoomDraft } from './drafts';
import { besideDraft, type Refusal, type ReturnNote, refusalAt, refusalIn, withRead } from './refusals';
import { useRoomContext, useRoomValue } from './room-context';

const MACHINES_POLL_MS = 3000;

/** The tools write Markdown; an error line is plain text. */
export const plainError = (error: string): string => error.replaceAll('`', '');

/** In characters. A tool may tell all of its stack: beside the chat that scrolls. */
const LONG_ERROR = 300;

/** An error line with its way out. */
export function ErrorNote({ text, onClose, className }: { text: string; onClose?: () => void; className?: string }) {
  if (!text) return null;
  return (
    <div role="alert" className={cn('flex items-start gap-1 pl-3 text-sm text-danger-text', className)}>
      {text.length > LONG_ERROR ? (
        <ScrollBox className="max-h-20 min-w-0 flex-1 py-0.5 wrap-anywhere whitespace-pre-line">
          {plainError(text)}
        </ScrollBox>
      ) : (
        <span className="min-w-0 flex-1 py-0.5 wrap-anywhere">{plainError(text)}</span>
      )}
      {onClose && <IconButton icon={X} size="sm" label="Dismiss" className="-my-0.5" onClick={onClose} />}
    </div>
  );
}

interface ReasonProps {
  refusal: Refusal | null;
  /** It isn't so any more, or the person has read it. */
  onOver: () => void;
  className?: string;
}

function Reason({ refusal, onOver, className }: ReasonProps) {
  const holds = useRoomValue((view) => refusal?.holds(view) ?? false);
  const text = useRoomValue((view) => refusal?.textIn?.(view)) ?? refusal?.text ?? '';
  const here = useAwayHere(refusal?.awaits);
  const end = useEffectEvent(onOver);
  useEffect(() => {
    if (refusal && !holds) end();
  }, [refusal, holds]);
  if (!refusal || !holds) return null;
  return (
    <>
      {here === 'paused' && <PausedNotice />}
      {!here && <ErrorNote text={text} onClose={onOver} className={className} />}
      {refusal.awaits && <UntilOnline machineId={refusal.awaits} onOnline={onOver} />}
    </>
  );
}

/** Why what was done there wasn't carried out. */
export function RefusalNote({ owner, className }: { owner: string; className?: string }) {
  const store = refusalAt(owner);
  return <Reason refusal={useStore(store, (held) => held)} onOver={() => store.set(null)} className={className} />;
}

/** Asks itself: the list that the window shares may be older than the refusal. */
function UntilOnline({ machineId, onOnline }: { machineId: string; onOnline: () => void }) {
  const { roomId, agents } = useRoomContext();
  usePoll(async () => {
    const listed = (await fetchMachines()).find(({ id }) => id === machineId);
    const itsAgent = agents.find((agent) => agent.machineId === machineId);
    if (listed?.online) onOnline();
    if (listed || !itsAgent) return;
    // A teammate's own computer is on nobody else's list. Whatever it says, it is there.
    await fetchWorkspaceGit(roomId, itsAgent.id).then(onOnline, (failure) => isAway(failure) || onOnline());
  }, MACHINES_POLL_MS);
  return null;
}

/** The first unread note beside what is back, but for texts of which the server is being asked whether they have arrived. */
export function useUnreadNote(notes: readonly ReturnNote[]): ReturnNote | undefined {
  const isAsked = useRoomValue(({ isLive, connected, takesMessageIds }) => !isLive || (connected && takesMessageIds));
  return notes.find(({ sentence, sent }) => sentence && !(isAsked && sent && !sent.isMissing));
}

interface NotesProps {
  notes: ReturnNote[];
  /** Gets the notes as they are once one was read. */
  onRead: (notes: ReturnNote[]) => void;
  className?: string;
}

/** Why what they lie beside is back: one reason after the other. */
export function ReturnNotes({ notes, onRead, className }: NotesProps) {
  const { isLive } = useRoomContext();
  const note = useUnreadNote(notes);
  // Whether it is still so, the room can tell only then.
  const refusal = useMemo(() => (note && (isLive || !note.passes) ? refusalIn(note) : null), [isLive, note]);
  return <Reason refusal={refusal} onOver={() => onRead(withRead(notes, note?.sentence))} className={className} />;
}

function ReasonAt({ place }: { place: string }) {
  const { value, change } = useRoomDraft(place);
  const { notes } = value;
  // The reason was read, or isn’t so any more: an agent that was busy is free.
  if (!useUnreadNote(notes)) return <div className="py-0.5 pl-3 text-sm text-muted">{whatIsBack(notes[0])}</div>;
  return <ReturnNotes notes={notes} onRead={(notes) => change({ notes })} />;
}
/** Of any text that waits in a room, whatever it was written into. */
export const drawReason = (place: string) => <ReasonAt place={place} />;

/** At the composer of that chat: why its text didn't go out, and what else was refused there. */
export function ComposerRefusals({ chat, className }: { chat: string; className?: string }) {
  const { roomId, userId = '' } = useRoomContext();
  const key = draftKey(userId, roomId, chat);
  // Drawn with each change of the text, which may have mended what was wrong with it.
  const draft = useRoomDraft(key).value;
  const store = refusalAt(key);
  const refusal = useStore(store, (held) => held);
  const isGone = isEmpty(draft);
  useEffect(() => {
    if (isGone) store.set(null);
  }, [isGone, store]);
  return (
    <>
      <RefusalNote owner={besideDraft(key)} className={className} />
      {refusal ? (
        <Reason refusal={refusal} onOver={() => store.set(null)} className={className} />
      ) : (
        <ReturnNotes
          notes={draft.notes}
          onRead={(notes) => changeRoomDraft(key, () => ({ notes }))}
          className={className}
        />
      )}
    </>
  );
}
